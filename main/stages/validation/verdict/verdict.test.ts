/*
 * Checks the way from the agent's answer to a verdict on each requirement, from there to what a
 * reviewer's waivers cover, and finally to the reasons that the gate gives. Everything runs on
 * plain data, without a browser or an agent. The first table passes answers through `verify`
 * against one fixed set of scenarios. The later tests build failed results and waivers that match
 * them, and ask what stays open. The fixtures are shared by the tests, so a test that needs a
 * different result changes a copy.
 */
import { expect, test } from 'vitest'
import type { LlmReviewMode } from '../../../core/bridge/testing-policy'
import type { RequirementCheck, ScenarioResult, Waivers } from '../records'
import { gateReasons } from './gate'
import { verify } from './verify'
import { openItems, requirementProblem, requirementWaiver, scenarioProblem, waiverSummary } from './waivers'

/**
 * By default, the steps expect a text, so a pass counts as proof. The error of a failed scenario
 * holds both a step number and an HTTP status, which waivers treat differently. `more` is spread
 * last and overrides any of this.
 */
const scenario = (
  key: string,
  status: ScenarioResult['status'],
  more: Partial<ScenarioResult> = {},
): ScenarioResult => ({
  key,
  feature: 'Shop',
  name: `Walk ${key}`,
  id: null,
  status,
  passedOnRetry: status === 'flaky',
  durationMs: 10,
  error: status === 'failed' ? 'Step 2: it answered 500' : null,
  screenshot: null,
  trace: null,
  steps: [
    { action: 'goto', path: '/' },
    { action: 'expect_text', text: 'Shop' },
  ],
  ...more,
})

/**
 * S-01 and S-03 can prove a requirement, since a pass on retry counts as well. S-02 can't, and
 * S-04 can't either, although its status is passed. S-05 proves one, but adds a hint to the note.
 */
const SCENARIOS = [
  scenario('S-01', 'passed'),
  scenario('S-02', 'failed'),
  scenario('S-03', 'flaky'),
  // This scenario would have passed on any page.
  scenario('S-04', 'passed', { steps: [{ action: 'goto', path: '/' }] }),
  // Also on many that only tell of an error.
  scenario('S-05', 'passed', {
    steps: [
      { action: 'goto', path: '/' },
      { action: 'expect_status', status: 200 },
    ],
  }),
]

/**
 * An answer as the agent would write it, in a fenced JSON block. The parameters are unknown so
 * that a row can pass a wrong type, such as 'yes' for `verified`.
 */
const says = (verified: unknown, evidence: unknown = [], note: unknown = 'Thin') =>
  `\`\`\`json\n${JSON.stringify({
    summary: 'Fine.',
    requirementChecks: [{ requirementId: 'R-01', verified, evidence, note }],
  })}\n\`\`\``

type Judged = Omit<RequirementCheck, 'id' | 'text'>
const is = (verified: boolean, evidence: string[], note: string | null): Judged => ({
  verified,
  evidence,
  note,
})
const ADVISORY = 'Advisory: its scenarios passed; the verifier noted:'

// The columns are the case, the planned scenarios, the agent's text, the mode and the expected
// judgement. Two rows plan S-01 and S-02 and name only S-01: a yes is accepted on the proof of
// S-01, but a no stands, because the failure of S-02 then counts although it wasn't named. Where
// S-02 is planned and S-01 named, S-01 is dropped as neither planned nor failed, so the evidence
// falls back to S-02.
test.each<[string, string[], string | null, LlmReviewMode, Judged]>([
  ['a yes with proof', ['S-01', 'S-02'], says(true, ['S-01']), 'strict', is(true, ['S-01'], 'Thin')],
  [
    'a yes on what failed',
    ['S-01'],
    says(true, ['S-02']),
    'balanced',
    is(false, ['S-02'], 'No passing scenario proves it (S-02 failed).'),
  ],
  [
    'a yes on something else than what failed',
    ['S-02'],
    says(true, ['S-01']),
    'balanced',
    is(false, ['S-02'], 'No passing scenario proves it (S-02 failed).'),
  ],
  [
    'a yes on what expected nothing',
    ['S-04'],
    says(true),
    'balanced',
    is(false, ['S-04'], 'No passing scenario proves it (S-04 failed).'),
  ],
  [
    'a yes on what only answered',
    ['S-05'],
    says(true),
    'balanced',
    is(true, ['S-05'], 'Only its address was seen to answer: look at the screenshot. Thin'),
  ],
  ['a yes on unknown scenarios', ['S-01'], says(true, ['S-99']), 'strict', is(true, ['S-01'], 'Thin')],
  ['a yes that is none', ['S-02'], says('yes'), 'balanced', is(false, ['S-02'], 'Thin')],
  ['no, strictly', ['S-01'], says(false), 'strict', is(false, ['S-01'], 'Thin')],
  [
    'no, though all passed',
    ['S-01'],
    says(false, ['S-03']),
    'balanced',
    is(true, ['S-01'], `${ADVISORY} Thin`),
  ],
  [
    'no without a reason',
    ['S-01'],
    says(false, [], ''),
    'balanced',
    is(true, ['S-01'], `${ADVISORY} no reason given`),
  ],
  ['no, and one failed', ['S-01', 'S-02'], says(false, ['S-01']), 'balanced', is(false, ['S-01'], 'Thin')],
  [
    'silence, and all passed',
    ['S-01', 'S-03'],
    null,
    'balanced',
    is(true, ['S-01', 'S-03'], 'Proved by the planned scenarios (the agent gave no verdict).'),
  ],
  [
    'silence, strictly',
    ['S-01'],
    'I forgot.',
    'strict',
    is(false, ['S-01'], 'Its scenarios passed, but the agent gave no verdict.'),
  ],
  [
    'silence, and one failed',
    ['S-01', 'S-02'],
    null,
    'balanced',
    is(false, ['S-01', 'S-02'], 'S-02 failed, and the agent gave no verdict.'),
  ],
  [
    'a yes on what was planned for something else',
    ['S-03'],
    says(true, ['S-01']),
    'balanced',
    is(true, ['S-03'], 'Thin'),
  ],
  [
    'nothing planned',
    [],
    says(true, ['S-01']),
    'balanced',
    is(false, [], expect.stringMatching(/^No scenario tries it/)),
  ],
])('%s', (_, scenarioIds, text, mode, judged) => {
  // The id has to be the one that `says` writes. Answers are looked up by it, and with another one
  // each row would test silence.
  const plan = { requirements: [{ id: 'R-01', text: 'It sells', scenarioIds }] }
  const { requirements } = verify(text, plan, SCENARIOS, mode)
  expect(requirements).toEqual([{ id: 'R-01', text: 'It sells', ...judged }])
})

// ── Ignoring ─────────────────────────────────────────────────────────────────────────────────────────────────────

const failed = [scenario('S-01', 'failed'), scenario('S-02', 'failed'), scenario('S-03', 'passed')]
const requirement = (id: string, evidence: string[], verified = false): RequirementCheck => ({
  id,
  text: `Need ${id}`,
  verified,
  evidence,
  note: null,
})
/**
 * One for each way to be treated: R-01 has only failed evidence and can be excused through it,
 * R-02 also has a passed scenario and needs a waiver of its own, R-03 has no evidence to excuse
 * it, and R-04 is verified.
 */
const requirements = [
  requirement('R-01', ['S-01', 'S-02']),
  requirement('R-02', ['S-01', 'S-03']),
  requirement('R-03', []),
  requirement('R-04', ['S-03'], true),
]
const NONE: Waivers = { scenarios: {}, requirements: {} }
/**
 * The problem is made by the function that later compares it, so the waiver matches until the
 * failure changes. Here it is "Step #: it answered 500".
 */
const waive = (of: ScenarioResult, at: string) => ({
  [of.key]: { name: of.name, problem: scenarioProblem(of), note: 'Known', at },
})
const [one, two] = failed as [ScenarioResult, ScenarioResult]
/**
 * The first waiver has the later date, so a derived waiver that took the last date in the list
 * instead of the latest would be noticed.
 */
const BOTH: Waivers = { ...NONE, scenarios: { ...waive(one, '2026-01-02'), ...waive(two, '2026-01-01') } }

test('a requirement is ignored with all that would prove it, or by itself', () => {
  expect(requirementWaiver(BOTH, requirements[0]!, failed)).toEqual({
    derived: true,
    at: '2026-01-02',
    note: 'Every scenario that would prove it was ignored (S-01, S-02).',
  })
  const own = requirements[1]!
  // Only failed evidence enters the problem, so S-03 is left out: "S-01: Step #: it answered 500".
  const problem = requirementProblem(own, failed)
  const waivers = {
    ...BOTH,
    requirements: { 'R-02': { name: own.text, problem, note: 'Later', at: '2026-01-03' } },
  }
  const open = openItems(waivers, { scenarios: failed, requirements })
  expect([open.scenarios, open.requirements.map(({ id }) => id)]).toEqual([[], ['R-03']])
  expect(
    waiverSummary(waivers, { scenarios: failed, requirements }),
  ).toBe(`Failed scenarios ignored in the review (2):
- S-01 Walk S-01: Known
- S-02 Walk S-02: Known

Unverified requirements ignored in the review (1):
- R-02 Need R-02: Later

Also not verified, as their scenarios were ignored: R-01.`)
  expect(waiverSummary(NONE, { scenarios: failed, requirements })).toBe('')
  // Only what failed then is excused: now something else has.
  const worse = failed.map(each => (each.key === 'S-03' ? scenario('S-03', 'failed') : each))
  // The failure of S-03 adds a second line to the problem, so R-02's own waiver no longer matches.
  // S-03 has no waiver either, so none can be derived.
  expect(requirementWaiver(waivers, own, worse)).toBeNull()
})

// Each row changes the first failed scenario, which BOTH covers. Step 3 instead of 2 becomes the
// same "#", while 404 instead of 500 is kept and differs. The name is compared separately from the
// error.
test.each<[string, Partial<ScenarioResult>, boolean]>([
  ['the same failure', {}, true],
  ['other numbers', { error: 'Step 3: it answered 500' }, true],
  ['another status', { error: 'Step 2: it answered 404' }, false],
  ['another failure', { error: 'Step 2: not on the page' }, false],
  ['another scenario', { name: 'Pays' }, false],
  ['a success', { status: 'passed', error: null }, false],
])('a waiver and %s', (_, change, covers) => {
  const now = { ...one, ...change }
  // Without requirements, the summary has text only if the scenario's waiver applies.
  expect(waiverSummary(BOTH, { scenarios: [now], requirements: [] }) !== '').toBe(covers)
})

// A plain object inherits `constructor`, so a lookup by key alone would find a function where no
// waiver was given.
test('nothing is ignored under a name that every object has', () => {
  const odd = [scenario('constructor', 'failed')]
  expect(openItems(NONE, { scenarios: odd, requirements: [] }).scenarios).toEqual(odd)
})

const results = { scenarios: failed, requirements }
const FIX = 'failed: fix the app, deploy it to test again, then re-run the validation.'
/**
 * The last three are verified, which leaves R-00 to R-05. For these six the reason gives only the
 * number, while the three in the first row below are named.
 */
const many = Array.from({ length: 9 }, (_, index) => requirement(`R-0${index}`, [], index > 5))

// In the last row, R-01 has no waiver of its own. It is excused because its only evidence, S-01,
// is ignored, so the gate has no reason left.
test.each<[string, typeof results, Waivers, string[]]>([
  [
    'failures',
    results,
    NONE,
    ['3 of 4 requirements aren’t verified (R-01, R-02, R-03).', `2 scenarios ${FIX}`],
  ],
  [
    'one failure',
    { scenarios: [one], requirements: [requirements[2]!] },
    NONE,
    ['1 of 1 requirement isn’t verified (R-03).', `1 scenario ${FIX}`],
  ],
  ['many unverified', { scenarios: [], requirements: many }, NONE, ['6 of 9 requirements aren’t verified.']],
  ['all ignored', { scenarios: [one], requirements: [requirement('R-01', ['S-01'])] }, BOTH, []],
])('the gate with %s', (_, what, waivers, reasons) =>
  expect(gateReasons({ waivers, ...what })).toEqual(reasons),
)
