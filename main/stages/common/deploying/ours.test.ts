// A deployment whose service is away for a while: it neither fails nor goes on unasked.

import { expect, test } from 'vitest'
import { deleteProject, inDrive, inWorkspace } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { takeRun } from '../../release/drive/take-run'
import { store } from '../../release/store'
import { isOvertaken, mustBeOurs } from './ours'

test('before it changes anything, a release waits for the service that tells whose it is', async () => {
  const t = await testStages({ upTo: 'deploy_production' })
  const r = must(await store.recordOf(t.id))
  const said: string[] = []
  const ends: ((waitsFor: null) => Promise<unknown>)[] = []
  const job = {
    signal: new AbortController().signal,
    say: (activity: string) => void said.push(activity),
    atEnd: (last: (waitsFor: null) => Promise<unknown>) => void ends.push(last),
    lose: () => {},
  }
  await inDrive(null, async () => {
    const run = await takeRun(r, job, 'deploy')
    const context = { environment: 'production', deployment: { id: 'dep_1' } }
    await t.stop()
    let isOurs = false
    const asked = mustBeOurs({ r, run, context } as never).then(() => {
      isOurs = true
    })
    await expect.poll(() => said).toContain('Waiting for the pipeline service…')
    expect(isOurs).toBe(false)
    await t.start()
    await asked
    // There is nothing more to wait for.
    must(await deleteProject(t.id))
    await expect(mustBeOurs({ r, run, context } as never)).rejects.toThrow('project')
    for (const end of ends) await end(null)
  })
})

test('who was taken out of the workspace puts back only what nobody can have gone on with since', async () => {
  const t = await testStages({ upTo: 'deploy_test' })
  const r = must(await store.recordOf(t.id))
  const context = { environment: 'test', deployment: { id: 'dep_1' } }
  const after = (quietMs: number) => {
    const run = { heardAt: () => Date.now() - quietMs }
    return inWorkspace('wks_left', () => isOvertaken({ r, run, context } as never))
  }
  expect(await after(20_000)).toBe(false)
  expect(await after(60_000)).toBe(true)
})
