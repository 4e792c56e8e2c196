/** What stage 09 shows of itself from the first look to the approval, for the tests of its screen. */
import { inIntegrations } from '../../../common/way-on'
import { DEFAULT_TESTING_POLICY } from '../../../main/core/bridge/testing-policy'
import type { ScenarioResult, Stage09View, WaiverInForce } from '../../../main/stages/validation/records'
import { APPROVED, ago, runOf, stageOf, untouched } from '../for-tests'

/**
 * The fixtures build on each other in the order of the file: `view09` gives a complete view, the
 * plan becomes scenarios and requirements, and the later views spread the earlier ones and change
 * only what differs. Because these are constants evaluated at import, a view has to stand below
 * each one that it reads. A change to an early fixture such as `review` or `ready` therefore shows
 * in the views derived from it.
 */
type ScenarioView = Stage09View['scenarios'][number]
type RequirementView = Stage09View['requirements'][number]

const HOST = 'tidewatch-test.halden.example'

/**
 * The last run is `run_17`, in step with the `runOf(17, …)` of the views below. What is passed in
 * wins over it.
 */
const stage = (more: Partial<Stage09View['stage']> = {}) => stageOf(9, { lastRunId: 'run_17', ...more })

/**
 * A passed scenario by default; `more` is spread last, so it wins. The name and the screenshot's
 * path come from the `key` argument: `scenarioOf('S-02')` gets
 * `.vask/validation/screenshots/S-02.png`, and a `key` inside `more` wouldn't change that path.
 */
export const scenarioOf = (key: string, more: Partial<ScenarioView> = {}): ScenarioView => ({
  key,
  feature: 'Warnings',
  name: `Scenario ${key}`,
  id: null,
  status: 'passed',
  passedOnRetry: false,
  steps: [{ action: 'goto', path: '/' }, { action: 'expect_text', text: 'Tides' }, { action: 'screenshot' }],
  durationMs: 2400,
  error: null,
  trace: null,
  as: null,
  ignored: null,
  screenshot: `.vask/validation/screenshots/${key}.png`,
  ...more,
})

/**
 * Verified by S-02 unless told otherwise. A test that needs an open requirement has to pass
 * `verified: false` itself, since changing the evidence or the note doesn't change it.
 */
export const requirementOf = (id: string, more: Partial<RequirementView> = {}): RequirementView => ({
  id,
  text: `Requirement ${id}`,
  verified: true,
  evidence: ['S-02'],
  note: null,
  ignored: null,
  ...more,
})

/**
 * `derived` marks a waiver that follows from ignored scenarios and has no note of its own from the
 * user. The requirement list offers no way to take such a waiver back.
 */
export const waived = (note: string, derived = false): WaiverInForce => ({ note, at: ago(3), derived })

/**
 * Queued and running scenarios count in `total` only, so the three results needn't add up to it.
 * The `running` view below has 1 passed, 1 flaky and 1 failed of 10.
 */
const countsOf = (scenarios: readonly ScenarioView[]): Stage09View['counts'] => {
  const count = (status: ScenarioResult['status']) => scenarios.filter(each => each.status === status).length
  return {
    passed: count('passed'),
    flaky: count('flaky'),
    failed: count('failed'),
    total: scenarios.length,
  }
}

/**
 * `more` replaces whole fields and doesn't merge nested ones, which is why callers spread
 * `fresh.outputs` or `fresh.upstream` to change one property. The counts are worked out from the
 * scenarios passed in, unless `more` has its own. Views that spread a finished view without
 * calling this function keep that view's counts, so they mustn't change the statuses of its
 * scenarios without new counts.
 */
export function view09(more: Partial<Stage09View> = {}): Stage09View {
  return {
    ...untouched(9),
    approves: { what: 'Validation-report.md', mark: 'report-3' },
    upstream: { number: 8, name: 'Deploy to test environment', status: 'done', kind: 'deploy_test' },
    target: { url: `https://${HOST}`, host: HOST, version: '9c3e07b' },
    outdated: null,
    scenarios: [],
    counts: countsOf(more.scenarios ?? []),
    requirements: [],
    summary: null,
    product: null,
    featuresDoc: 'PRODUCT.md',
    planFrom: null,
    agent: { product: 'Claude Code', name: 'Claude', model: null },
    report: null,
    outputs: {
      screenshots: 0,
      traces: 0,
      screenshotsDir: '.vask/validation/screenshots',
      tracesDir: '.vask/validation/traces',
    },
    gateReasons: ['Run the validation first.'],
    gitError: null,
    commit: null,
    checkout: '~/Plovin/tidewatch',
    costUsd: 0,
    autoFix: { enabled: false, attempts: 0, max: 3, active: null, trail: [], question: null },
    testing: {
      ...DEFAULT_TESTING_POLICY,
      sources: { timeoutMinutes: 'default', llmReview: 'default', llmReviewRounds: 'default' },
    },
    testAccount: { username: null, needed: 0, error: null },
    ...more,
  }
}

// ── Before there is anything ─────────────────────────────────────────────────────────────────────────────────────

export const fresh = view09()
/**
 * The upstream stage is replaced as a whole, so its number and name are copied from `fresh`. The
 * assertion holds because `view09` fills in an upstream by default.
 */
export const locked = view09({
  phase: 'locked',
  upstream: { ...fresh.upstream!, status: 'running' },
  target: { url: null, host: null, version: null },
})
/**
 * The upstream stage stays done here, unlike in `locked`: the deployment is approved, but no
 * address answers for it.
 */
export const untargeted = view09({ phase: 'no_target', target: { url: null, host: null, version: null } })

// ── A run ────────────────────────────────────────────────────────────────────────────────────────────────────────

const ERROR = 'Step 3, expect_text “High water 6.4 m” on /warnings/1042: not on the page'

/**
 * Each row is a feature followed by the names of its scenarios. The keys are given by position
 * over all rows, 2 + 5 + 3 names making S-01 to S-10. Inserting or moving a name renumbers those
 * after it, and the evidence, the failed and the flaky scenario below are all picked by key.
 */
const PLAN: [feature: string, ...names: string[]][] = [
  [
    'What changed since the last warning',
    'The duty officer sees two changed levels on the warning’s page',
    'A first warning shows the whole forecast',
  ],
  [
    'Warnings by phone',
    'A missed call is made again after a reload',
    'The duty officer confirms from the text message',
    'The deputy is called after ten minutes',
    'A warning can’t be sent without a harbour',
    'The text message reads in Portuguese',
  ],
  [
    'Rota',
    'A volunteer swaps a Friday',
    'The harbour master sees who is on duty',
    'A visitor is sent to the sign-in',
  ],
]

/**
 * The index runs on over the flattened list and doesn't start again with each feature: “A missed
 * call is made again after a reload” is third in all, index 2, and becomes S-03.
 */
const planned = PLAN.flatMap(([feature, ...names]) => names.map(name => ({ feature, name }))).map(
  (each, index) => scenarioOf(`S-${String(index + 1).padStart(2, '0')}`, each),
)
/**
 * One duration per scenario, in the order of the plan. A scenario added beyond the tenth gets 2000
 * ms.
 */
const DURATIONS = [11_400, 3100, 6800, 2400, 5200, 2900, 2200, 4100, 1900, 860]
const walked = planned.map((each, index) => ({ ...each, durationMs: DURATIONS[index] ?? 2000 }))
/**
 * These fields belong together: a flaky scenario has passed in the end, yet it keeps the error and
 * the trace of the try that failed. The trace's path names S-03, the only scenario this is spread
 * over.
 */
const passedOnRetry: Partial<ScenarioView> = {
  status: 'flaky',
  passedOnRetry: true,
  trace: '.vask/validation/traces/S-03.json',
  error: 'Step 4, click “Call again”: not on the page',
}
/**
 * The results of a good run: 9 passed, 1 flaky, none failed.
 */
const scenarios = walked.map(each => (each.key === 'S-03' ? { ...each, ...passedOnRetry } : each))
/**
 * Built on the list above, so S-03 stays flaky: 8 passed, 1 flaky, 1 failed. `as const` keeps the
 * status a literal; widened to `string`, it wouldn't fit the type of a scenario.
 */
const oneFailed = scenarios.map(each =>
  each.key === 'S-01' ? { ...each, status: 'failed' as const, error: ERROR, trace: null } : each,
)

/**
 * The evidence refers to the keys that the plan has produced, and between them the requirements
 * name every scenario but S-02. R-01 rests on S-01 alone, so the failure of that one scenario is
 * enough to open it.
 */
const requirements = [
  requirementOf('R-01', {
    text: 'The duty officer sees at a glance what changed since the last warning',
    evidence: ['S-01'],
  }),
  requirementOf('R-02', { text: 'The call comes without an account', evidence: ['S-04'] }),
  requirementOf('R-03', { text: 'No call is lost', evidence: ['S-03', 'S-05'] }),
  requirementOf('R-04', { text: 'A warning names its harbour', evidence: ['S-06'] }),
  requirementOf('R-05', { text: 'Messages are in Portuguese and English', evidence: ['S-07'] }),
  requirementOf('R-06', { text: 'Only volunteers see the rota', evidence: ['S-08', 'S-09', 'S-10'] }),
]
/**
 * Goes with `oneFailed`: 5 of 6 are verified, the same figures as in the report's text and in the
 * gate reasons of `review`. They are written out there, so a change here has to be repeated by
 * hand.
 */
const oneOpen = requirements.map(each =>
  each.id === 'R-01' ? { ...each, verified: false, note: 'The page finds no change.' } : each,
)

const REPORT = `# Validation report

Run #17 against https://${HOST}, version 9c3e07b.

## Scenarios

| Scenario | Result |
| --- | --- |
| S-01 The duty officer sees two changed levels | failed |
| S-02 A first warning shows the whole forecast | passed |

## Requirements

5 of 6 are verified.
`

/**
 * What a finished run has in common, whether it leaves something open or not: `review` and `ready`
 * both start from it. `satisfies` checks the fields against the view but keeps their exact types,
 * so `inReview.testAccount` can be read below without a check for undefined.
 */
const inReview = {
  product: 'PRODUCT.md v3',
  stage: stage({ status: 'needs_review' }),
  run: runOf(17, { status: 'needs_review', finishedAt: ago(4), durationMs: 178_000 }),
  report: {
    artifactId: 'art_report',
    version: 3,
    path: '.vask/validation/Validation-report.md',
    text: REPORT,
  },
  outputs: { ...fresh.outputs, screenshots: 10, traces: 1 },
  testAccount: { username: 'officer@halden.example', needed: 3, error: null },
  commit: { sha: 'd4e5f6a7b8c9d0e1', branch: 'plovin/stage-09-validation' },
  costUsd: 0.38,
} satisfies Partial<Stage09View>

/** Three scenarios are done, one is walked. */
export const running = view09({
  phase: 'running',
  product: 'PRODUCT.md v3',
  planFrom: 15,
  stage: stage({ status: 'running' }),
  run: runOf(17, { startedAt: ago(1) }),
  working: {
    since: ago(1),
    activity: 'S-04 · The duty officer confirms from the text message',
    scenario: 'S-04',
  },
  scenarios: oneFailed.map((each, index) => {
    // S-01 to S-03 keep their results: failed, passed and flaky.
    if (index < 3) return each
    // What isn't finished has neither a duration nor a screenshot yet, in line with the 3
    // screenshots in `outputs`.
    const waits = { durationMs: null, screenshot: null }
    // Index 3 is S-04, the scenario that `working` names; the two have to agree. The six after it
    // are queued.
    return { ...each, ...waits, status: index === 3 ? ('running' as const) : ('queued' as const) }
  }),
  testAccount: inReview.testAccount,
  outputs: { ...fresh.outputs, screenshots: 3, traces: 2 },
  gateReasons: ['The validation is still running.'],
})

/**
 * No scenarios are passed, so the list is empty and the counts are all 0: the run has begun, but
 * its plan doesn't exist yet.
 */
export const planning = view09({
  phase: 'running',
  stage: stage({ status: 'running' }),
  run: runOf(17, { startedAt: ago(1) }),
  working: { since: ago(1), activity: 'Claude is planning the scenarios…', scenario: null },
  gateReasons: ['The validation is still running.'],
})

/** One scenario has failed, so one requirement is open. */
export const review = view09({
  ...inReview,
  phase: 'review',
  scenarios: oneFailed,
  requirements: oneOpen,
  summary:
    'Everything that the volunteers do works. The warning’s page compares the new forecast with itself, so it finds no change.',
  gateReasons: [
    '1 of 6 requirements isn’t verified (R-01).',
    '1 scenario failed: fix the app, deploy it to test again, then re-run the validation.',
  ],
})

/** The same, with the failure waived: its requirement follows. */
export const waivedReady: Stage09View = {
  ...review,
  phase: 'ready',
  gateReasons: [],
  scenarios: oneFailed.map(each =>
    each.key === 'S-01' ? { ...each, ignored: waived('The test forecast has one level only.') } : each,
  ),
  requirements: oneOpen.map(each =>
    each.id === 'R-01'
      ? { ...each, ignored: waived('Every scenario that would prove it was ignored (S-01).', true) }
      : each,
  ),
}

/**
 * All six requirements are verified although S-03 is flaky: a pass on the second try doesn't hold
 * up the approval. The counts come out as 9 passed, 1 flaky and 0 failed of 10.
 */
export const ready = view09({
  ...inReview,
  phase: 'ready',
  scenarios,
  requirements,
  gateReasons: [],
  summary: 'Everything that PRODUCT.md promises works on the test address.',
})

/** v2 was deployed to test behind the validation of the version before. */
export const outdated: Stage09View = {
  ...ready,
  phase: 'review',
  outdated: { validated: '9c3e07b', live: '51fd0aa' },
  stage: stage({ status: 'needs_review', stale: true }),
  target: { ...ready.target, version: '51fd0aa' },
  gateReasons: [
    '51fd0aa is on the test environment now, and 9c3e07b was validated: run the validation again.',
  ],
}

/**
 * Starts from the scenarios of `running` and puts S-04 back in the queue, since nothing is walked
 * any more. Three results and seven queued scenarios remain, and `interrupted` and `canceled`
 * reuse the same list.
 */
export const failed = view09({
  phase: 'failed',
  stage: stage({ status: 'failed' }),
  product: 'PRODUCT.md v3',
  run: runOf(17, { status: 'failed', finishedAt: ago(4), durationMs: 21_000 }),
  scenarios: running.scenarios.map(each =>
    each.status === 'running' ? { ...each, status: 'queued' as const } : each,
  ),
  outputs: running.outputs,
  error: 'The browser closed and didn’t open again.',
  way: inIntegrations('playwright'),
})

/** The application was closed while the scenarios were walked. */
export const interrupted = view09({
  phase: 'interrupted',
  stage: stage({ status: 'running' }),
  run: runOf(17, { startedAt: ago(20) }),
  product: 'PRODUCT.md v3',
  scenarios: failed.scenarios,
  outputs: running.outputs,
  gateReasons: ['The validation is still running.'],
})

/** A canceled run keeps its plan. */
export const canceled = view09({
  run: runOf(17, { status: 'canceled', finishedAt: ago(4) }),
  scenarios: failed.scenarios,
  product: 'PRODUCT.md v3',
  outputs: running.outputs,
})

/**
 * Spreads `ready` directly, so the report, the commit, the counts and the empty gate reasons are
 * the ones that were approved. Only the phase, the stage and the run differ.
 */
export const approved: Stage09View = {
  ...ready,
  phase: 'approved',
  stage: stage(APPROVED),
  run: runOf(17, { status: 'done', finishedAt: ago(30) }),
}

/** Another version was deployed to test since. */
export const overtaken: Stage09View = {
  ...approved,
  outdated: outdated.outdated,
  target: outdated.target,
  gateReasons: outdated.gateReasons,
  stage: stage({ ...APPROVED, stale: true }),
}

// ── Mending ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const fixing: Stage09View = {
  ...review,
  autoFix: {
    enabled: true,
    attempts: 1,
    max: 3,
    question: null,
    active: { since: ago(2), activity: 'Claude Code · Edit server/warnings/compare.ts' },
    trail: [
      {
        at: ago(9),
        source: 'plovin',
        outcome: 'applied',
        title: 'Claude Code committed 51fd0aa',
        detail: 'Deployed to test; re-running the validation.',
      },
    ],
  },
}

/**
 * Used for both the entry in the trail and the open question, so that the two can't drift apart.
 */
const QUESTION = 'Should the page compare with the last warning that was **sent**, or with the last forecast?'

/** The agent needs a decision. */
export const asking: Stage09View = {
  ...review,
  autoFix: {
    enabled: true,
    attempts: 1,
    max: 3,
    active: null,
    trail: [
      ...fixing.autoFix.trail,
      {
        at: ago(1),
        source: 'agent',
        outcome: 'asked',
        title: 'Claude Code needs you',
        detail: QUESTION,
      },
    ],
    question: {
      at: ago(1),
      title: 'Claude Code needs you',
      text: QUESTION,
      message:
        'PRODUCT.md says “since the last warning”. The code keeps both:\n\n- `sentAt` in `warnings`\n- `readAt` in `forecasts`',
    },
  },
}
