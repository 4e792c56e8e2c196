// Ends the application over and over while a user approves a phase. After each start they do what the screen offers them,
// and nothing else.

import { expect, test } from 'vitest'
import { createPhases, getProject, listPhases } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { type Clicks, Died, GIT_WRITES, startApplication, survives } from '../../whole-applications'
import { testPhases } from '../for-tests'
import { store } from '../phases/store'

/**
 * Null means that nothing is left to click. Otherwise the one click is the approval, with the mark
 * taken from the view just shown, so each new start approves what its own screen offers.
 */
const clicks: Clicks<'implementation'> = ({ phase, approves }) => {
  if (phase === 'approved') return null
  expect(phase).toBe('review')
  return ['approvePhase', {}, approves?.mark]
}

test.each([
  ['a request, with GitHub', 'request', true],
  ['a command of git that writes, without GitHub', GIT_WRITES, false],
] as const)('a phase is merged once, however often the application dies around %s', async (_, by, github) => {
  const t = await testPhases({ phases: ['Cart'], github })
  await t.build(t.record.phases[0]!)
  await store.delivered(t.record)
  // The phase was built in this process. Its driver is halted before whole applications take over
  // the same project.
  await store.driver.halt(t.id)
  expect(await survives(t, { stage: 'implementation', clicks, diesBy: by, triesEvery: 3 })).toBeGreaterThan(1)
  expect(must(await listPhases(t.id))).toMatchObject([{ status: 'merged' }])
  expect(must(await getProject(t.id)).stages[5]).toMatchObject({ status: 'done' })
  // The status would read "merged" after two merges as well, so the merge commits on main are
  // counted.
  const merges = t.remote.subjects('main').filter(subject => subject.startsWith('Merge phase 1'))
  expect(merges).toHaveLength(1)
  expect(t.remote.at('main', 'src/Cart.ts')).toContain('Cart = 1')
})

test('a task whose skipping was cut off isn’t taken for done', async () => {
  const t = await testStages({ upTo: 'implementation' })
  const phase = { number: 1, name: 'Cart', features: ['Basket'], weeks: 1, exitCriteria: [], risks: [] }
  must(await createPhases(t.id, { phases: [phase] }))
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ say: 'BLOCKED: No key.' }])
  const first = await startApplication(t)
  await first.ask('implementation.start', t.id)
  await first.idle('implementation')
  first.end()
  // The pattern finds "commit -" at the start or after other arguments of git, but not
  // "commit-tree". The application dies at the second such call, in the middle of the skip.
  const dying = await startApplication(t, { diesBy: { program: 'git', calls: /(^| )commit -/ }, diesAt: 2 })
  await expect(dying.ask('implementation.skip', t.id, 1, '1')).rejects.toThrow(Died)
  const app = await startApplication(t)
  // The cut-off skip has left the task blocked with its old reason, so retry is still on offer.
  expect(await app.view('implementation')).toMatchObject({ error: 'VASK-1 is blocked: No key.' })
  await app.ask('implementation.retry', t.id)
  expect(await app.idle('implementation')).toMatchObject({ phase: 'review', error: null })
  // The task's own file on the branch shows that the retry did the work, and didn't merely close
  // the task.
  expect(t.remote.at('plovin/stage-06-phase-1-cart', 'notes/vask-1.md')).toMatch(/^# /)
})
