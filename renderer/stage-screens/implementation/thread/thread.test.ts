/*
 * Checks the wording that the user reads around a task's messages, by calling the helpers directly
 * without rendering anything. Task fixtures are combined with states of the agent, and whole
 * strings are compared, so a changed word or separator fails here.
 */
import { describe, expect, test } from 'vitest'
import { building } from '../for-tests'
import { type AtWork, hintOf, KINDS, standingOf } from './kinds'
import { agentTag } from './tags'

const IDLE: AtWork = { here: null, anywhere: false }
const ELSEWHERE: AtWork = { here: null, anywhere: true }
const HERE: AtWork = { here: building.working, anywhere: true }
/**
 * Differs from HERE only in `liveInput`, which is what adds "when its current turn ends" to the
 * hint.
 */
const DEAF: AtWork = { here: { ...building.working!, liveInput: false }, anywhere: true }
/**
 * `talking` means that the agent only replies, so a change counts as a rework with a new commit
 * although `here` isn't null.
 */
const REPLYING: AtWork = { here: { ...building.working!, talking: true }, anywhere: true }

/**
 * Counts as open although it is done: there is no question, and the status is neither blocked nor
 * failed.
 */
const open = { label: 'VASK-24', status: 'done', question: null } as const
const pending = { ...open, status: 'pending' } as const
const asking = { ...open, status: 'in_progress', question: 'Which one?' } as const
const stuck = { ...open, status: 'failed' } as const

test.each([
  [asking, ['Answer', 'Ask']],
  [stuck, ['Reply', 'Ask']],
  [pending, ['Request changes', 'Comment', 'Ask']],
])('what can be written depends on how the task stands', (task, labels) =>
  expect(KINDS[standingOf(task)].map(({ label }) => label)).toEqual(labels),
)

describe('whoever writes knows what comes of it', () => {
  // The pending row expects no timing even with the agent busy elsewhere, since `timingOf` leaves
  // it out for tasks that haven't started.
  test.each([
    ['ask', open, IDLE, 'Agent answers; no code changes'],
    ['ask', open, ELSEWHERE, 'Agent answers; no code changes · once the agent is free'],
    ['answer', asking, IDLE, 'Agent goes on with VASK-24 using your answer'],
    ['answer', stuck, IDLE, 'Agent goes on with VASK-24 from where it stopped'],
    ['change', pending, ELSEWHERE, 'VASK-24 reads it when it starts'],
    ['comment', open, HERE, 'Agent keeps it in mind for VASK-24 and the next tasks'],
    ['change', open, HERE, 'Agent applies it to VASK-24 before the commit'],
    ['change', open, DEAF, 'Agent applies it to VASK-24 before the commit · when its current turn ends'],
    ['change', open, REPLYING, 'Agent reworks VASK-24 and adds a new commit · once the agent is free'],
  ] as const)('%s', (mode, task, work, hint) => expect(hintOf(mode, task, work)).toBe(hint))
})

// The sha is cut to seven characters, and the deletions carry a true minus sign, not a hyphen.
test('a reply names the commit that it made', () => {
  const commit = { sha: '8c1d2e4f90ab', files: 1, additions: 96, deletions: 12 }
  expect(agentTag({ kind: 'changed', commit }).tag).toBe('changed · 8c1d2e4 · 1 file · +96 −12')
  expect(agentTag({ kind: 'changed', commit: null }).tag).toBe('changed')
})
