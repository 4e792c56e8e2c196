/*
 * Checks that earlier leaves out the phases of the running iteration and returns them once a new
 * one has begun. The phase is created, finished and approved through the service's own calls, with
 * no agent involved, and then read back through stage06.
 */
import { expect, test } from 'vitest'
import { approvePhase, createPhases, createTask, startIteration, updateTask } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { IN_ROUNDS } from '../../test-deploy/drive/for-tests'
import { stage06 } from '.'

test('the pull requests of earlier iterations can still be found', async () => {
  const { id } = await testStages({ upTo: 'implementation', ...IN_ROUNDS })
  const plan = { weeks: 1, features: ['Cart'], exitCriteria: [], risks: [] }
  const [phase] = must(await createPhases(id, { phases: [{ number: 1, name: 'Cart', ...plan }] }))
  const task = must(await createTask(phase!.id, { externalId: 'T1', name: 'Add', status: 'pending' }))
  const pullRequest = { number: 12, url: 'https://github.com/acme/shop/pull/12', state: 'merged' }
  // The pull request is stored with the task, yet the last check expects it on the phase, so the
  // view has to derive it from there.
  must(await updateTask(task.id, { status: 'done', filesChanged: ['cart.ts'], pullRequest }))
  must(await approvePhase(id, phase!.id))
  expect(must(await stage06.earlier(id))).toEqual([])

  must(await startIteration(id, { force: true }))
  expect(must(await stage06.state(id)).phases).toEqual([])
  expect(must(await stage06.earlier(id))).toMatchObject([
    { iteration: 1, number: 1, name: 'Cart', status: 'merged', pullRequest, tasks: [{ files: ['cart.ts'] }] },
  ])
})
