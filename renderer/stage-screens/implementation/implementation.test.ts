/*
 * Checks the words, signs and selections that the implementation stage derives from a given state.
 * Builders and example states from `for-tests` supply whole views; a case spreads one of them and
 * overrides the few fields it is about, so the shared examples stay unchanged from row to row. The
 * results come from plain functions such as `viewedOf`, `gateOf` and `flagsOf`, and no component
 * is rendered. Expected sentences are matched to the letter or by a fragment, so a change of
 * wording in those functions has to be made here as well.
 */
import { describe, expect, test } from 'vitest'
import type { PhaseView, Stage06View, TaskView } from '../../../main/stages/build/phases/records'
import { APPROVED, artifactOf, stageOf } from '../for-tests'
import * as examples from './for-tests'
import { ago, doneTask, phaseOf, pullRequestOf, taskOf, view06 } from './for-tests'
import { gateOf } from './gate'
import { inputLabel } from './input'
import { flagsOf, recordOf, signOf, summaryOf } from './phases/state'
import { fixedText } from './tasks/current-fix'
import { detailOf, taskSign } from './tasks/detail'
import { NOTHING_PICKED, viewedOf } from './viewed'

const { building, asking, failed, review, blocked, approved, allMerged } = examples
/**
 * The `!` only quiets the type checker. If `building` had no work, spreading null would silently
 * give objects without a phase, and the rows built on `working` would test something else.
 */
const working = building.working!
/**
 * The same phases and progress as `building` with nobody at work: the base for the paused,
 * interrupted and waiting rows.
 */
const idle = { ...building, working: null }

describe('what is on show', () => {
  // Flattens what is viewed into a row of five values, so that one array can state the whole
  // expectation. A phase without tasks yields `undefined` for the task, not null, and `toEqual`
  // tells the two apart inside an array.
  const seen = (state: Stage06View, picked = NOTHING_PICKED) => {
    const { homePhase: home, phase, task, isInFocus: inFocus, waiting } = viewedOf(state, picked)
    return [home, phase?.number, task?.vaskId, inFocus, waiting]
  }

  // Each row lays its partial pick over `NOTHING_PICKED`. Picking phase 1 while the agent is in
  // phase 2 expects `[2, 1, '010', false, null]`: the home phase stays 2, only the phase on show
  // moves, and the view is out of focus.
  test.each<[string, Stage06View, Partial<typeof NOTHING_PICKED>, unknown[]]>([
    ['follows the agent', building, {}, [2, 2, '024', true, null]],
    ['is the task that asks', asking, {}, [2, 2, '024', true, 'question']],
    ['is another task of the phase', building, { task: '021' }, [2, 2, '021', false, null]],
    ['is the last task of an earlier phase', building, { phase: 1 }, [2, 1, '010', false, null]],
    ['is the phase to come, before anything is done', view06(), {}, [1, 1, undefined, false, null]],
    ['is the first phase when all is done', approved, {}, [1, 1, '010', false, null]],
  ])('%s', (_, state, picked, expected) =>
    expect(seen(state, { ...NOTHING_PICKED, ...picked })).toEqual(expected),
  )

  test('is the mending of the pull request only in its own phase', () => {
    // The cast lets the fix carry just the three fields that matter here.
    const fix = { phase: 2, n: 1, status: 'running' } as NonNullable<Stage06View['fix']>
    const fixing = { ...blocked, focus: { phase: 2, task: null, fix: 1 }, fix }
    // `toBe` demands the very object from the state, not a copy of it.
    expect(viewedOf(fixing, NOTHING_PICKED).fix).toBe(fix)
    // Picking a task hides the fix even inside the phase being fixed, because the pane then
    // belongs to that task.
    expect(viewedOf(fixing, { phase: 2, task: '021' }).fix).toBeNull()
    // The focus still names fix 1, so a fix numbered 2 is not the one in focus and must not be
    // shown.
    expect(viewedOf({ ...fixing, fix: { ...fix, n: 2 } }, NOTHING_PICKED).fix).toBeNull()
  })
})

/**
 * Joins the card's title and description into one string for comparison. When `gateOf` gives no
 * card, the null passes through, which the locked row and the returned row without work expect.
 */
const gate = (state: Stage06View) => {
  const card = gateOf(state, { next: stageOf(7), approver: 'Ines', product: 'Claude Code', lacks: [] })
  return card && `${card.title}: ${card.description}`
}
const report = { ...review.report!, problems: ['Behind main by 2 commits'] }
const fix = { conflicts: ['a.ts'], failing: ['lint', 'test'] } as Stage06View['fix']
/**
 * Stands for a run on another computer. It is combined with a null `working`, and the phase must
 * then read as in progress instead of paused.
 */
const elsewhere = { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 0 }
/**
 * `fromIteration` is null, yet the expected sentence names iteration 2: the one before the 3 given
 * here.
 */
const unplanned = {
  iteration: 3,
  plan: { number: 5, name: 'Build plan', artifactName: 'Build-plan.md', fromIteration: null },
}

/**
 * Puts unread checks with the given summary on every phase. The expected fragment has the summary
 * inside a sentence, so its first letter is lowered and its own full stop is not doubled: “…
 * answered 502. Approving merges”.
 */
const checkedWith = (summary: string): Stage06View => ({
  ...review,
  phases: review.phases.map(phase => ({
    ...phase,
    checks: { state: 'none', summary, unread: true, checkedAt: '' },
  })),
})

// Many rows differ from a neighbour in one field, which pins down what takes precedence: `review`
// says it is ready, but a problem in its report turns the card into “can’t be merged yet”. With
// `stopAfterTask` on, the answer to a question promises only VASK-24 and no longer the next tasks.
// `toEqual` is needed because some rows expect `stringContaining`, which `toBe` would compare by
// identity. States have no short names, so the titles carry the row's index.
test.each<[Stage06View, string | null]>([
  [
    { ...building, working: { ...working, talking: true, activity: '' } },
    'Claude Code is replying about VASK-24: Reading your message…',
  ],
  [
    asking,
    'VASK-24 · Claude Code has a question: Answer it below the task’s output: the agent goes on with VASK-24 and then the next tasks.',
  ],
  [
    { ...asking, options: { stopAfterTask: true } },
    'VASK-24 · Claude Code has a question: Answer it below the task’s output: the agent goes on with VASK-24.',
  ],
  [
    { ...idle, waiting: { phase: 2, task: '023', reason: 'review' } },
    'VASK-23 finished · your turn: Ask, comment or request changes before the agent moves on. Continue starts VASK-24.',
  ],
  [
    { ...review, waiting: { phase: 2, task: '025', reason: 'review' } },
    'VASK-25 finished · your turn: Ask, comment or request changes before the agent moves on. Continue gets PR #18 ready for review.',
  ],
  [
    { ...blocked, working: { ...working, task: null, fixing: true }, fix },
    'Claude Code is fixing PR #18: 1 conflict with main and 2 failing checks. Plovin commits and pushes the fix, then watches CI again.',
  ],
  [
    {
      ...approved,
      phase: 'returned',
      working: { ...working, task: null, fixing: true, activity: 'Runs lint…' },
    },
    'Claude Code is fixing the findings: Runs lint…',
  ],
  [
    { ...review, report },
    'PR #18 can’t be merged yet: Behind main by 2 commits. Open the report to fix it with Claude Code or re-run CI.',
  ],
  [
    { ...review, working: { ...working, task: null, activity: 'Pushing…' } },
    'Pushing…: Plovin is updating the checkout and the pull request; this takes a few seconds.',
  ],
  [
    approved,
    'Stage 06 approved: Approved by Ines on Mar 5, 2026. All 3 phases are merged into main. Stage 07 — Testing is unlocked.',
  ],
  [
    {
      ...approved,
      stage: stageOf(6, { ...APPROVED, gateMode: 'auto', gate: { ...APPROVED.gate, approvedBy: null } }),
    },
    expect.stringContaining('Approved by the automatic gate on'),
  ],
  [
    view06({ unplanned }),
    'Iteration 3 has no build plan yet: The phases of Build-plan.md from iteration 2 are already built. Plan this iteration at stage 05 first.',
  ],
  [
    view06({ phases: [] }),
    'Build the MVP, phase by phase: Each phase ends with a PR you review. Testing (stage 07) starts once every phase is merged into main.',
  ],
  [allMerged, 'Every phase is merged: Approve the stage to unlock stage 07.'],
  [
    review,
    'Phase 2 · Storm alarm ready for review: PR #18 · 5 tasks · all 3 checks passed. Approving merges it into main; phase 3 comes next.',
  ],
  [
    checkedWith('Couldn’t read the checks: GitHub answered 502.'),
    expect.stringContaining('· couldn’t read the checks: GitHub answered 502. Approving merges'),
  ],
  [
    { ...idle, phases: approved.phases.slice(0, 2).concat(phaseOf(3, 'Duty rota')), current: 3 },
    'Phase 3 · Duty rota ready to start: Phase 2 is merged into main. Start phase 3 when you’re ready — Claude Code writes its VASK tasks, then builds them.',
  ],
  [failed, expect.stringContaining('Phase 2 of 3 stopped: Claude Code stopped on a task.')],
  [
    { ...idle, interrupted: { run: 7, reason: 'Closed.' } },
    expect.stringContaining('Phase 2 of 3 interrupted: Resume to continue'),
  ],
  [idle, expect.stringContaining('Phase 2 of 3 paused')],
  [
    { ...review, phases: review.phases.map(phase => ({ ...phase, finishedAt: null })) },
    expect.stringContaining('Phase 2 of 3 paused: Resume'),
  ],
  [{ ...idle, elsewhere }, expect.stringContaining('Phase 2 of 3 in progress')],
  [{ ...building, pausing: true }, 'Phase 2 of 3 in progress: Pausing once the current task is committed.'],
  [view06({ phase: 'locked' }), null],
  [{ ...approved, phase: 'returned' }, null],
])('the gate says how it stands (%#)', (state, words) => expect(gate(state)).toEqual(words))

/**
 * The flags are worked out once and feed both the sign and the summary, so a row checks that the
 * two agree. The phase is found by its number, not by its place in the list.
 */
const said = (state: Stage06View, number: number) => {
  const phase = state.phases.find(each => each.number === number)!
  const flags = flagsOf(state, phase)
  return `${signOf(phase, flags)}: ${summaryOf(phase, flags)}`
}
/**
 * A state with a single phase, for cases that need no neighbours. `more` is spread last and can
 * replace even the phases.
 */
const only = (phase: Partial<PhaseView>, more: Partial<Stage06View> = {}) =>
  view06({ phase: 'building', phases: [phaseOf(1, 'Tide', phase)], ...more })

// `building` and `idle` share the summary “3 of 5 tasks · PR #18 draft” and differ only in the
// sign, running against paused. A blocked phase reads as failed until a fix is running on it; then
// it counts as in review again. Without a pull request its part is dropped: “1 of 1 task · ready
// for review”.
test.each([
  [building, 1, 'done: Merged · PR #12 · 2 features'],
  [building, 2, 'running: 3 of 5 tasks · PR #18 draft'],
  [building, 3, 'queued: Starts after phase 2 approval'],
  [{ ...building, working: null, elsewhere }, 2, 'running: 3 of 5 tasks · PR #18 draft'],
  [asking, 2, 'waiting: 3 of 5 tasks · PR #18 draft'],
  [idle, 2, 'paused: 3 of 5 tasks · PR #18 draft'],
  [review, 2, 'review: 5 of 5 tasks · PR #18 ready for review'],
  [blocked, 2, 'failed: 5 of 5 tasks · PR #18 blocked'],
  [
    { ...blocked, working: { ...working, fixing: true } },
    2,
    'review: 5 of 5 tasks · PR #18 ready for review',
  ],
  [view06(), 1, 'queued: Starts first'],
  [only({ status: 'planning' }), 1, 'paused: VASK tasks not written yet'],
  [only({ status: 'review', tasks: [doneTask(1, 'One', 9)] }), 1, 'review: 1 of 1 task · ready for review'],
])('a phase’s tab says how it stands (%#)', (state, number, words) => expect(said(state, number)).toBe(words))

// Parts without data are left out, so a bare merged phase is just “merged”. `ago(180)` is expected
// as “3 h ago”, which shows that it counts in minutes.
test.each<[Partial<PhaseView>, string]>([
  [{ status: 'merged' }, 'merged'],
  [
    {
      status: 'merged',
      finishedAt: ago(180),
      tasks: [doneTask(1, 'One', 9)],
      pullRequest: pullRequestOf(3),
      costUsd: 1.5,
    },
    'merged 3 h ago · 1 task · PR #3 · $1.50',
  ],
  [
    { status: 'building', tasks: [doneTask(1, 'One', 9), taskOf(2, 'Two')] },
    'in progress · 1 of 2 tasks done',
  ],
])('a phase that is looked back at is summed up (%#)', (phase, words) =>
  expect(recordOf(phaseOf(1, 'Tide', phase))).toBe(words),
)

/**
 * Everything is off, and each row turns on only the flags it needs.
 */
const FLAGS = { live: false, talking: false, waiting: false, elsewhere: false }
/**
 * Longer than the seven characters that are shown, so the expected `abcdef0` proves the
 * shortening.
 */
const commit = 'abcdef0123456'
// A task in progress reads four ways: running when live or on another computer, waiting when it
// has a question, paused when none of these holds. A reply under way outranks both a finished
// status and an open question. The commit appears only while the task waits for review; the plain
// done row shows “2 files” alone.
test.each<[Partial<TaskView>, Partial<typeof FLAGS>, string, string | undefined]>([
  [{ status: 'in_progress' }, { live: true }, 'running', 'Starting…'],
  [{ status: 'in_progress', files: ['a'] }, { live: true }, 'running', '1 file so far'],
  [{ status: 'done', question: 'Why?' }, { live: true, talking: true }, 'running', 'Replying to you…'],
  [{ status: 'in_progress', question: 'Why?' }, {}, 'waiting', 'Why?'],
  [{ status: 'done', files: ['a', 'b'], commit }, {}, 'done', '2 files'],
  [{ status: 'done', files: ['a', 'b'], commit }, { waiting: true }, 'waiting', '2 files · abcdef0'],
  [{ status: 'in_progress' }, {}, 'paused', 'Interrupted — runs again on Resume'],
  [{ status: 'in_progress' }, { elsewhere: true }, 'running', 'Running on another computer'],
  [{ status: 'blocked' }, {}, 'blocked', 'Blocked'],
  [{ status: 'failed', reason: 'No disk.' }, {}, 'failed', 'No disk.'],
  [{ status: 'canceled' }, {}, 'skipped', 'Skipped'],
  [{}, {}, 'queued', undefined],
])('a task says how it stands (%#)', (task, flags, sign, detail) => {
  // `as const` keeps the pair a tuple, so the same arguments can be spread into both functions.
  const at = [taskOf(4, 'Log', task), { ...FLAGS, ...flags }] as const
  expect([taskSign(...at), detailOf(...at)?.text]).toEqual([sign, detail])
})

// At most three file names are listed, but the count covers them all: four conflicts give “4
// conflicts (a, b, c…)”. With neither conflicts nor failing checks, the sentence falls back to the
// merge itself.
test.each([
  [['a', 'b', 'c', 'd'], ['lint'], 'Fixing 4 conflicts (a, b, c…) and failing lint.'],
  [['a'], [], 'Fixing 1 conflict (a).'],
  [[], [], 'Merging the base into the branch.'],
])('a fix says what it mends (%#)', (conflicts, failing, words) =>
  expect(fixedText({ conflicts, failing })).toBe(words),
)

test('the head names the documents that hold', () => {
  // Documents of stage 5 at version 2; only the name and the approval vary.
  const file = (name: string, approval: 'approved' | 'pending' | 'superseded') =>
    artifactOf(name, 2, { stageNumber: 5, approval })
  const plan = file('Plan.md', 'approved')
  // Hints.md is passed last but comes first, because the names are sorted. The superseded Old.md
  // is dropped before approval is judged, so it does not spoil “(approved)”.
  expect(inputLabel([plan, file('Old.md', 'superseded'), file('Hints.md', 'approved')], 5)).toBe(
    'Input: Hints.md v2 · Plan.md v2 (approved)',
  )
  // A single pending document makes the whole line unapproved.
  expect(inputLabel([plan, file('Hints.md', 'pending')], 5)).toContain('(not approved yet)')
  // The plan belongs to stage 5, so stage 4 has no documents and gets no line at all.
  expect(inputLabel([plan], 4)).toBeNull()
  expect(inputLabel([plan], null)).toBeNull()
})
