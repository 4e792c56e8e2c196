/*
 * Checks the words and suggestions of the test deployment screen against fixture states: each test
 * spreads a ready-made state, overrides the few fields under test, and compares the exact text or
 * action that comes back. The functions under test take their input as arguments, so nothing is
 * rendered here. Whole states go to `turnAt`, `leadingAction` and `nextStepText`, while smaller
 * pieces go to helpers such as `countLine`, `toolLine` and `noteOf`. Because the rows build on
 * shared fixtures, a change to one of those can alter the expected result of several tests.
 */
import { expect, test } from 'vitest'
import { turnAt } from '../../../common/whose-turn'
import type { DiagnosisFix, Stage08View } from '../../../main/stages/test-deploy/records'
import { noteOf } from '../common/deploy/auto-fix-bar'
import { toneOf } from '../common/deploy/code'
import { ago, stageOf } from '../for-tests'
import {
  approved,
  blocked,
  diagnosed,
  failed,
  fixing,
  idle,
  interrupted,
  live,
  preview,
  running,
  stepsAt,
  stepsWithCounts,
  talked,
  unreachable,
  waiting,
} from './for-tests'
import { entryText } from './rail/history-card'
import { toolLine } from './rail/tools-card'
import { summaryOf } from './steps/preflight-row'
import {
  countLine,
  leadingAction,
  nextStepText,
  retryLabel,
  retryTitle,
  shown,
  suggestedSetup,
} from './words'

// Pending steps are “to go” only once something is done, failed or running. With `{ skipped: 1,
// pending: 4 }` that sum is 0, so the 4 isn't told and “1 skipped” stands alone. With no parts at
// all, the line falls back to the pending count, as in “0 steps”.
test.each<[string, Partial<Stage08View['counts']>, boolean?]>([
  ['6 steps', { pending: 6 }],
  ['0 steps', {}],
  ['2 done · 1 running · 3 to go', { done: 2, running: 1, pending: 3 }],
  ['2 done · 1 interrupted · 3 to go', { done: 2, running: 1, pending: 3 }, true],
  ['2 done · 1 failed · 3 skipped', { done: 2, failed: 1, skipped: 3 }],
  ['1 skipped', { skipped: 1, pending: 4 }],
])('the steps read “%s”', (line, counts, stopped) => {
  // Each row names only the counts it cares about. The zeros matter: `countLine` adds up three of
  // them, and one undefined would make the sum NaN and drop the “to go” part.
  const none = { done: 0, failed: 0, skipped: 0, running: 0, pending: 0 }
  expect(countLine({ ...none, ...counts }, { isInterrupted: stopped })).toBe(line)
})

test.each<[string, Stage08View]>([
  ['nobody', preview],
  ['agent', { ...preview, phase: 'running' }],
  ['person, failed', { ...preview, phase: 'failed' }],
  ['agent', { ...running, runFailure: { run: 3, message: 'GitHub is away.' } }],
  ['person', live],
  ['nobody', approved],
  ['agent', waiting],
  ['nobody', { ...waiting, stage: stageOf(8) }],
])('it is the turn of: %s', (whose, state) => {
  const turn = turnAt(state)
  // Folds the turn into one string for the table: `halt` is added only for a person, and `filter`
  // drops it when it is empty, so a plain turn reads “person” and a halted one “person, failed”.
  expect([turn.who, turn.who === 'person' && turn.halt].filter(Boolean).join(', ')).toBe(whose)
})

test('a changed setup leads further back than the step that failed', () => {
  expect([retryLabel(failed), retryTitle(failed)]).toEqual(['Retry from failed step', undefined])
  // “push” stands second in the steps, index 1, and isn't the step that failed, so the label
  // counts it as step 2.
  const changed = { ...failed, retryFrom: 'push' } as const
  expect(retryLabel(changed)).toBe('Retry from step 2 · Transfer image to test host')
  expect(retryTitle(changed)).toMatch(/^The setup changed/)
})

/**
 * Spread over `failed`, with “push” as both the failed step and the start of the retry, so no
 * earlier step is involved. Only `wasCanceled` then keeps the failure from counting as
 * unexplained, which would lead to “agent”.
 */
const canceled = {
  ...stepsWithCounts(stepsAt('push', 'failed', { error: 'Stopped by Ana.' })),
  wasCanceled: true,
}

/**
 * The first setup that a fix of the fixture brings. Merged into the config, it counts as already
 * made, and “apply” gives way to “retry”.
 */
const SUGGESTED = diagnosed.diagnosis!.fixes.find(({ setup }) => setup)!.setup

/**
 * Builds one fix for each place, all without a setup. That leaves `suggestedSetup` nothing to
 * offer, so `where` alone decides: “code” throughout gives “change”, while “code” with “host”
 * gives “retry”.
 */
const withFixes = (...places: DiagnosisFix['where'][]): Stage08View => {
  const { diagnosis } = diagnosed
  const [fix] = diagnosis!.fixes
  const fixes = places.map(where => ({ ...fix!, where, setup: null }))
  return { ...diagnosed, diagnosis: { ...diagnosis!, fixes } }
}

test('of two ways to set the same, the likelier one leads on, and none once one is taken', () => {
  const { diagnosis, config } = diagnosed
  const [fix] = diagnosis!.fixes
  // The order of the list is the ranking: 8080 comes first and so counts as likelier than 9090.
  const ports = [8080, 9090].map(containerPort => ({ ...fix!, setup: { containerPort } }))
  const paths = { ...fix!, setup: { smokePaths: ['/health'] } }
  const next = (fixes: DiagnosisFix[], containerPort: number) =>
    suggestedSetup({ diagnosis: { ...diagnosis!, fixes }, config: { ...config!, containerPort } })
  expect(next(ports, 3000)).toEqual({ containerPort: 8080 })
  // With 8080 in the config, `containerPort` is settled, so 9090 isn't offered as a second opinion
  // on the same field.
  expect(next(ports, 8080)).toBeNull()
  // A settled port doesn't hold back a fix for another field: the paths are still suggested.
  expect(next([...ports, paths], 8080)).toEqual({ smokePaths: ['/health'] })
})

// The rows depend on the order of the checks in `leadingAction`: a fix under way comes before a
// missing explanation, that before a changed setup, and the diagnosis is asked last.
test.each<[ReturnType<typeof leadingAction>, string, Stage08View]>([
  ['agent', 'nobody knows why', failed],
  ['apply', 'an agent has found out what to change in the setup', diagnosed],
  ['retry', 'that has been changed', { ...diagnosed, config: { ...diagnosed.config!, ...SUGGESTED } }],
  ['change', 'only the code has to change', withFixes('code', 'code')],
  ['retry', 'the code or something else has to change', withFixes('code', 'host')],
  ['retry', 'the setup has changed', { ...failed, retryFrom: 'push' }],
  ['retry', 'a tool didn’t answer', unreachable],
  ['retry', 'the host has no room', blocked],
  ['retry', 'the user has stopped it', { ...failed, ...canceled, retryFrom: 'push' }],
  [null, 'it is being mended', fixing],
])('%s leads on when %s', (way, _, state) => expect(leadingAction(state)).toBe(way))

// Undeployed changes are told in any phase, hence the row that gives `live` the agent of `talked`.
// Changed tools come even before the diagnosis: `diagnosed` would ask to apply the setup, but with
// Vercel as its tool it asks to deploy there.
test.each<[string, Stage08View]>([
  ['Let Claude Code find the cause, then retry.', failed],
  ['Apply the suggested setup, then retry.', diagnosed],
  ['Let Claude Code change the code, then deploy it.', withFixes('code')],
  ['Deploy the changes to go on.', talked],
  ['Deploy the changes to go on.', { ...live, agent: talked.agent }],
  ['Retry from step 1 to go on.', blocked],
  ['Deploy on Vercel to go on.', { ...diagnosed, stage: { ...diagnosed.stage, tools: ['vercel'] } }],
  ['Approve it to unlock the next stage.', live],
])('the head says “%s”, as the button that leads on', (text, state) =>
  expect(nextStepText(state, 'Claude Code')).toBe(text),
)

const tool = idle.tools[0]!
/**
 * In minutes, the unit that `ago` counts in. A negative number lies ahead: `ago(-36 * HOUR)` is a
 * day and a half from now and reads “2d”, while a token that ran out an hour ago reads “0d” and
 * not a negative number.
 */
const HOUR = 60

test.each<[string, Partial<typeof tool>]>([
  ['Connected · used 2 min ago', { lastUsedAt: ago(2) }],
  ['Connected · idle', { lastUsedAt: null }],
  ['Token expires in 2d', { status: 'token_expiring', tokenExpiry: ago(-36 * HOUR) }],
  ['Token expires in 0d', { status: 'token_expiring', tokenExpiry: ago(HOUR) }],
  ['Token expiring', { status: 'token_expiring' }],
  ['Unreachable', { status: 'unreachable' }],
  ['Not connected', { status: 'disconnected' }],
  ['Not connected · HTTP checks only', { status: 'disconnected', optional: true }],
])('a tool reads “%s”', (text, more) => expect(toolLine({ ...tool, ...more }).text).toBe(text))

test('times name their day unless it is today', () => {
  // Built from local parts, month 2 being March, so that 09:05 is the local time wherever the test
  // runs, although `since` is written in UTC.
  const at = new Date(2026, 2, 5, 9, 5)
  const since = at.toISOString()
  const down = { ...tool, status: 'unreachable', since } as const
  expect(toolLine(down, at.getTime()).text).toBe('Unreachable since 09:05')
  // One day later in milliseconds: 24 × 60 × 60,000. The same moment is no longer today, so its
  // date is added.
  expect(toolLine(down, at.getTime() + 24 * HOUR * 60_000).text).toBe('Unreachable since 09:05 · Mar 5')
  const entry = { ...preview.recent[0]!, phase: { number: 2, name: 'Warnings' }, rollbackOf: '4f2a91c' }
  expect(entryText({ ...entry, at: since })).toBe('Phase 2 · Rollback · Mar 5 09:05')
  // This moment is the real clock's, so only the shape of the time can be checked.
  expect(entryText({ ...entry, at: ago(0) })).toMatch(/^Phase 2 · Rollback · today \d\d:\d\d$/)
})

test('what was looked at before the first step is summed up', () => {
  expect(summaryOf(interrupted.preflight!)).toBe('7 checks · 1 fixed by Plovin · all clear')
  expect(summaryOf(blocked.preflight!)).toBe('7 checks · 2 to look at')
})

test('the last thing that was tried is only news while the failure lasts', () => {
  const { autoFix } = fixing
  const words = { on: 'It gets its known fix.', off: 'It waits for you.' }
  expect(noteOf(autoFix, true, words)).toBe('Claude Code changes server/listen.ts')
  // Nothing is being tried any more, and one finished attempt is left in the trail. It is told
  // while the flag is true. With false, the note goes back to the general words.
  const over = { ...autoFix, active: null, trail: autoFix.trail.slice(0, 1) }
  expect(noteOf(over, true, words)).toBe('Container port 3000 → 8080 — The log says “listening on 8080”.')
  expect(noteOf(over, false, words)).toBe(words.on)
})

test('values of the setup and lines of a change are shown as what they are', () => {
  // An empty list, null and an empty string all end as “—”, whereas false is a value of its own
  // and reads “off”.
  expect([['/', '/health'], [], true, false, null, '', 3000].map(shown)).toEqual([
    '/, /health',
    '—',
    'on',
    'off',
    '—',
    '—',
    '3000',
  ])
  // The two file headers begin with + and - as well, but must not be coloured like added or
  // removed lines.
  expect(['+++ b/x', '--- a/x', '@@ -1 +1 @@', '+new', '-old', ' same'].map(toneOf)).toEqual([
    'text',
    'text',
    'muted',
    'success',
    'error',
    'text',
  ])
})
