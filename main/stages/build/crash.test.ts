// Ends the application over and over while a phase is built. After each start the user does what the screen offers them,
// and nothing else.

import { expect, test } from 'vitest'
import { createPhases } from '../../session'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { type Clicks, GIT_WRITES, survives } from '../whole-applications'

const clicks: Clicks<'implementation'> = ({ phase, error, recovery, waiting, approves, current }) => {
  expect(waiting).toBeNull()
  if (phase === 'approved') return null
  if (phase === 'review' && approves) return ['approvePhase', { phase: current }, approves.mark]
  if (!error) return ['start']
  expect(recovery).toEqual({ kind: 'retry' })
  return ['retry']
}

test.each([
  ['a request to the services', 'request', 9],
  ['a command of git that writes', GIT_WRITES, 5],
] as const)(
  'each task is built and merged once, however often the application dies around %s',
  async (_, by, every) => {
    const t = await testStages({ upTo: 'implementation' })
    const phase = { number: 1, name: 'Cart', features: ['Basket', 'Coupons'] }
    must(await createPhases(t.id, { phases: [{ ...phase, weeks: 1, exitCriteria: [], risks: [] }] }))
    expect(await survives(t, { stage: 'implementation', clicks, by, every })).toBeGreaterThan(1)

    // An agent that has answered isn't asked again. A request may also come while it still works.
    if (by === GIT_WRITES) expect(t.turns()).toHaveLength(3)
    const subjects = t.remote.subjects('main')
    for (const task of ['Basket', 'Coupons'])
      expect(subjects.filter(subject => subject === `feat(book): ${task.toLowerCase()}`)).toHaveLength(1)
    expect(
      t.remote.git('grep', '--name-only', 'status: ', 'main', '--', '.vask/tasks').split('\n'),
    ).toHaveLength(2)
  },
)
