/*
 * Runs `ensurePhases` as a drive on a seeded project and compares the phases that the service then
 * lists with the plan last pushed to main. The one test is a chain: each step builds on the phases
 * that the step before has left, so the steps can't be reordered. Errors thrown in a drive come
 * back as text, and null stands for a drive that went through.
 */
import { expect, test } from 'vitest'
import { newFailure } from '../../../core/result'
import { listPhases, replacePhases, updatePhase } from '../../../session'
import { must } from '../../../session/for-tests'
import { claim, type Drive } from '../../common/drive'
import { workNow } from '../../common/record'
import { start } from '../../common/work'
import { testStages } from '../../for-tests'
import { ensurePhases } from './ensure'
import { store } from './store'

/** Does it as the stage's own work, and gives its error. */
async function inDrive(id: string, job: (drive: Drive) => Promise<void>): Promise<string | null> {
  const record = must(await store.recordOf(id, { reload: true }))
  start(
    store,
    record,
    { ...workNow('Starting…'), phase: null, task: null, planning: false },
    {
      run: async begun => job(await claim(record, begun, () => true, {})),
      async failed({ message }) {
        record.error = newFailure('error', message)
      },
    },
  )
  // `start` isn't awaited, so the end of the work shows only in `working` becoming null. Reading
  // the error earlier could miss a failure.
  await expect.poll(() => record.working).toBe(null)
  return record.error?.message ?? null
}

const ensured = (id: string) =>
  inDrive(id, async drive => ensurePhases(must(await store.recordOf(id)), drive))

/**
 * Asks the service and not the record, so it shows what was really sent.
 */
const namesOf = async (id: string) =>
  must(await listPhases(id)).map(({ number, name, features }) => [number, name, features])

test('the phases are those that were approved, until one is begun', async () => {
  const { id, seed } = await testStages({ upTo: 'implementation' })
  const approve = (...phases: object[]) => {
    seed.commit('.vask/specs/build-plan.json', JSON.stringify({ phases }))
    seed.git('push', '--quiet', 'origin', 'HEAD:main')
  }
  // The project has a stage for the build plan, so `ensurePhases` doesn't fall back to a single
  // phase and throws instead.
  expect(await ensured(id)).toBe('The project has no build phases. Approve Build-plan.md in stage 05 again.')

  // Just the first phase survives: its number `'1'` is read as 1 and the feature without a name is
  // dropped. The phase numbered 2.5 and the one without a name are left out.
  approve(
    {
      number: '1',
      name: 'Cart',
      goal: 'Sell',
      features: ['Cart', { id: 'x', name: 'Prices', effort: 'M' }, {}],
    },
    { number: 2.5, name: 'Half' },
    { number: 3 },
  )
  expect(await ensured(id)).toBe(null)
  expect(await namesOf(id)).toEqual([[1, 'Cart', ['Cart', 'Prices']]])
  const record = must(await store.recordOf(id))
  // The service is sent only the names of features. Goal, ids and effort come from the plan, and a
  // feature given as plain text gets its id from its name.
  expect(record.phases[0]).toMatchObject({
    goal: 'Sell',
    features: [{ id: 'cart' }, { id: 'x', effort: 'M' }],
  })
  // An unchanged plan must not replace the phases: the same id shows that the first one was kept.
  const [made] = must(await listPhases(id))
  expect(await ensured(id)).toBe(null)
  expect(must(await listPhases(id))[0]?.id).toBe(made?.id)

  approve({ number: 1, name: 'Tickets' }, { number: 2, name: 'Cart' })
  expect(await ensured(id)).toBe(null)
  expect(await namesOf(id)).toEqual([
    [1, 'Tickets', []],
    [2, 'Cart', []],
  ])
  // Once a phase is no longer pending, `ensurePhases` returns before it reads the plan, so both
  // phases outlive the new approval.
  must(await updatePhase(must(await listPhases(id))[0]!.id, { status: 'in_progress' }))
  approve({ number: 1, name: 'Something else' })
  expect(await ensured(id)).toBe(null)
  expect(await namesOf(id)).toHaveLength(2)

  // Somebody approves another plan while the first phase is built.
  const phase = { weeks: null, features: [], exitCriteria: [], risks: [] }
  // The service's phases change here without `ensurePhases`. The record has to follow, with the
  // begun phase still under its id.
  const replaced = inDrive(id, async () => {
    const phases = ['Tickets', 'Payment', 'Refunds'].map((name, at) => ({ ...phase, number: at + 1, name }))
    must(await replacePhases(id, { phases }))
  })
  expect(await replaced).toBe(null)
  expect(store.driver.peek(id)?.phases).toMatchObject([
    { id: record.phases[0]!.api.id, name: 'Tickets' },
    { name: 'Payment' },
    { name: 'Refunds' },
  ])
})
