/*
 * Tests what the stage screens share: naming agents and models, describing a branch, wording
 * approvals and returns, finding neighbouring stages, and counting lost log lines. Most of it
 * calls plain functions with small records and compares the text or object that comes back. The
 * last group runs the gates of several stages through the same test, so that they agree on what a
 * stopped stage offers while its agent can’t work.
 */
import { describe, expect, test } from 'vitest'
import type { Lack } from '../../../common/who-can'
import type { StageGitState } from '../../../main/git'
import type { GateCardProps } from '../../ui/kit'
import { gateOf as gate02 } from '../features/gate'
import { APPROVED, featureOf, stageOf, view01, view02 } from '../for-tests'
import { notStarted as view03 } from '../identity/for-tests'
import { gateOf as gate03 } from '../identity/gate'
import { building, failed as failedBuild } from '../implementation/for-tests'
import { gateOf as gate06 } from '../implementation/gate'
import { gateOf as gate01 } from '../premise/gate'
import { notStarted as view04 } from '../screen-flow/for-tests'
import { gateOf as gate04 } from '../screen-flow/gate'
import { modelName, STAGE_AGENTS, sessionAgent, stageModel } from './agent/agents'
import { scopeOf, upstreamOf } from './frame/neighbours'
import { branchStatus } from './git/branch-status'
import { returnedTitle } from './notices/returned-banner'
import { approvalNote, approvalPhrase, gateName, unlockedPhrase } from './words'
import { countGone } from './work/first-number'

const { claude_code: claude, opencode } = STAGE_AGENTS

// The prefix goes first, then the brackets at the end. The bracket pattern is greedy, so `qwen3
// [a] [b]` loses everything from the first bracket on, not just `[b]`.
describe('the agent that a screen names', () => {
  test.each([
    ['Claude Code · claude-sonnet[1m]', 'claude-sonnet'],
    ['ChatGPT · image-2', 'image-2'],
    ['qwen3 [a] [b]', 'qwen3'],
  ])('%s runs on %s', (label, model) => expect(modelName(label)).toBe(model))

  test('is the one of the last session, with its model', () => {
    // `toBe`, not `toEqual`: without another agent to name, the very same object has to come back.
    expect(sessionAgent(claude, null)).toBe(claude)
    expect(sessionAgent(claude, 'Gemini · pro')).toMatchObject({ id: 'gemini', model: 'pro' })
    // A ChatGPT label counts as `claude_code`. Its model is left out, since `image-2` isn’t what
    // that agent runs on.
    expect(sessionAgent(opencode, 'ChatGPT · image-2')).toMatchObject({ id: 'claude_code', model: null })
  })

  // The same last model gives two answers for Claude: at work it is named although it belongs to
  // OpenCode, at rest it is dropped. OpenCode’s own model, where known, goes before that of the
  // last session.
  test.each([
    [claude, 'OpenCode · qwen3', true, 'qwen3'],
    [claude, 'OpenCode · qwen3', false, null],
    [{ ...opencode, model: 'kimi' }, 'OpenCode · qwen3', false, 'kimi'],
    [opencode, 'OpenCode · qwen3', false, 'qwen3'],
    [opencode, null, false, null],
  ])('%o after %s, at work: %s, shows %s', (agent, last, working, model) =>
    expect(stageModel(agent, last, working)).toBe(model),
  )
})

/**
 * A branch with nothing to commit, push or merge. The tests spread only what differs over it, so
 * each expected text comes from those fields. `unpushed: 0` means that all is pushed, null that
 * the branch isn’t on the remote.
 */
const GIT: StageGitState = {
  projectId: 'p',
  stageNumber: 1,
  branch: 'plovin/stage-01-premise',
  base: 'main',
  checkout: '~/Plovin/tidewatch',
  exists: true,
  current: true,
  head: null,
  commits: 0,
  unpushed: 0,
  merged: false,
  branchUrl: null,
  commitUrl: null,
  error: null,
  busy: null,
}

// Several rows set more than one field to fix which one wins: an error goes before merged work
// with 2 unpushed commits, a retry before the error, and the text in `busy` before both.
test.each([
  [{ commits: 1 }, false, '1 commit ahead of main · pushed'],
  [{}, false, 'No changes yet · from main'],
  [{ unpushed: null }, false, 'Not on the remote yet'],
  [{ commits: 1, isOnlyHere: true }, false, '1 commit ahead of main'],
  [{ unpushed: 2 }, false, '2 commits not pushed'],
  [{ merged: true, exists: false }, false, 'Merged into main'],
  [{ merged: true, exists: false, lacks: true }, false, 'Approved, and not on main yet'],
  [{ merged: true, waitsAt: 'https://github.example/pulls' }, false, 'Waits in a pull request to main'],
  [{ merged: true, unpushed: 2, error: 'No access.' }, false, 'No access.'],
  [{ error: 'No access.' }, true, 'Retrying…'],
  [{ error: 'No access.', busy: 'Pushing…' }, true, 'Pushing…'],
])('a branch with %j, retried: %s, is described as “%s”', (state, retrying, text) =>
  expect(branchStatus({ ...GIT, ...state }, retrying).text).toBe(text),
)

test('work that has arrived is no failure, whatever is left to do for the user’s own branch', () => {
  // `unpushed` is 0 here, from `GIT`. The error then moves from the text into the warning, while
  // the retry stays on offer.
  const status = branchStatus({ ...GIT, merged: true, error: 'Merge origin/main into main.' }, false)
  const expected = { tone: 'success', text: 'Merged into main', warning: 'Merge origin/main into main.' }
  expect(status).toMatchObject({ ...expected, canRetry: true })
})

test('merged work that isn’t on the remote keeps its way there', () => {
  // Both branches are merged, so only the count differs: 3 leave a warning and a retry, 0 leaves
  // neither.
  const of = (unpushed: number) => branchStatus({ ...GIT, merged: true, unpushed }, false)
  expect([of(3), of(0)]).toMatchObject([
    { warning: '3 commits not pushed', canRetry: true },
    { warning: undefined, canRetry: false },
  ])
})

test('a branch that isn’t on the remote is a warning only once it has something to lose', () => {
  // `unpushed` is null in both cases, so the number of commits alone decides the tone.
  const toneOf = (commits: number) => branchStatus({ ...GIT, unpushed: null, commits }, false).tone
  expect([toneOf(0), toneOf(2)]).toEqual(['muted', 'warning'])
})

test('what an approval does is said for whoever may give it', () => {
  const next = stageOf(2)
  expect(approvalPhrase(next, true)).toBe('Your approval unlocks stage 02.')
  expect(approvalPhrase(next, false)).toBe(
    'A product builder or an admin approves it, which unlocks stage 02.',
  )
  // Without a next stage, the part about unlocking is dropped.
  expect(approvalPhrase(null, false)).toBe('A product builder or an admin approves it.')
  expect(unlockedPhrase(next)).toBe('Stage 02 — Features is unlocked.')
  // A name alone makes no note: the stage must have been approved.
  expect(approvalNote(stageOf(1), 'Ines')).toBeNull()
  expect(approvalNote(stageOf(1, APPROVED), 'Ines')).toBe('Approved by Ines on Mar 5, 2026')
  // Done through its gate and not by a person, so `gateName` supplies what stands in the place of
  // the approver’s name.
  const byItself = stageOf(1, { status: 'done', gateMode: 'pause_on_failure' })
  expect(approvalNote(byItself, gateName(byItself))).toBe('Approved by the “Pause on failure” gate')
})

test('a returned stage says where from and how often', () => {
  const from = { stageNumber: 7, reasons: [] }
  expect(returnedTitle({ from, attempts: 2, maxAttempts: 3 }, 'Testing')).toBe(
    'Returned from 07 · Testing · attempt 2 of 3',
  )
  // Without a number and a name the origin is left out, and the attempts are still told.
  const unknown = { from: { stageNumber: null, reasons: [] }, attempts: 1, maxAttempts: 3 }
  expect(returnedTitle(unknown, null)).toBe('Returned · attempt 1 of 3')
})

describe('the stages around a stage', () => {
  // In order, so that `stages[3]` is stage 04. Results are compared by identity with these
  // objects.
  const stages = [1, 2, 3, 4, 5, 6].map(number => stageOf(number))

  test('are found by what they are, wherever they stand', () => {
    expect(upstreamOf(stages, stages[3]!)).toBe(stages[2])
    expect(upstreamOf(stages, stages[0]!)).toBeNull()
    // The build plan comes after the implementation: what stands right before it has to do.
    const swapped = [...stages.slice(0, 4), stageOf(6, { number: 5 }), stageOf(5, { number: 6 })]
    expect(upstreamOf(swapped, swapped[4]!)).toBe(swapped[3])
  })

  test('tell what the features decide about', () => {
    // Stage 01, the features themselves and stage 06 add no entry. The second list holds just
    // three stages, out of order, and only what is in it gets named.
    expect(scopeOf(stages, stages[1]!)).toEqual(['visual identity', 'screen flow', 'the build plan'])
    expect(scopeOf([stages[1]!, stages[5]!, stages[4]!], stages[1]!)).toEqual(['the build plan'])
  })
})

/**
 * Every line gets the same time, so only the texts can tell where the old lines go on in the new
 * ones. From `a b c` to `b c+1 d` one line is lost: `c+1` still counts as `c`, grown longer. In `a
 * a b c` the repeated `a` mustn’t hide that one is gone.
 */
const linesOf = (texts: string) => texts.split(' ').map(text => ({ t: '14:03:59', text }))

test.each([
  ['a b c', 'a b c d', 0],
  ['a b c d', 'c d e f', 2],
  ['a b c', 'b c+1 d', 1],
  ['a a b c', 'a b c d', 1],
])('of the lines %s, %s has lost the first %d', (before, now, gone) =>
  expect(countGone(linesOf(before), linesOf(now))).toBe(gone),
)

describe('the card of a stage that has stopped', () => {
  const failedStage = (number: number) => ({ stage: stageOf(number, { status: 'failed' }) })
  const context = {
    next: null,
    canApprove: true,
    agentName: 'Claude',
    product: 'Claude Code',
    approver: null,
    premise: 1,
    testing: 7,
    scope: [],
  }
  // Has no offset, so JavaScript reads it as local time, and 3:00 AM is expected in whatever time
  // zone the test runs.
  const until = '2030-07-01T03:00:00'
  const limit = { toolId: 'claude_code', why: 'over_limit', until } as const
  const list = [featureOf('Login')]

  // Each row is a function of the lacks, so that one stopped stage can be drawn both with and
  // without the limit.
  test.each<[string, (lacks: Lack[]) => GateCardProps | null]>([
    ['01', lacks => gate01(view01(failedStage(1)), { ...context, lacks })],
    ['02', lacks => gate02(view02({ ...failedStage(2), features: list }), { ...context, lacks })],
    ['02, cut off', lacks => gate02(view02({ failure: 'interrupted' }), { ...context, lacks })],
    ['03', lacks => gate03({ ...view03, ...failedStage(3) }, { ...context, lacks })],
    ['04', lacks => gate04({ ...view04, ...failedStage(4) }, { ...context, lacks })],
    ['06', lacks => gate06(failedBuild, { ...context, lacks })],
    ['06, paused', lacks => gate06({ ...building, working: null }, { ...context, lacks })],
  ])('names no button that can’t help yet (%s)', (_, cardWith) => {
    const button = /try again|retry|resume/i
    // Comes first for a reason: it proves that the card names a button when nothing is lacking.
    // Otherwise the check for its absence would also pass for a card that never names one.
    expect(cardWith([])?.description).toMatch(button)
    const description = cardWith([limit])?.description
    expect(description).not.toMatch(button)
    expect(description).toContain('Go on after Jul 1, 3:00 AM, or connect another agent in Integrations')
  })
})
