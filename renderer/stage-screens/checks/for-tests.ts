/** What stage 07 shows of itself from the first run to the approval, for the tests of its screen. */
import { countChecks } from '../../../common/finding-rules'
import { inIntegrations } from '../../../common/way-on'
import { resolveTestingPolicy } from '../../../main/core/bridge/testing-policy'
import type {
  CheckKey,
  CheckView,
  FindingView,
  LineLevel,
  OutputLine,
  Stage07View,
} from '../../../main/stages/checks/records'
import { APPROVED, ago, runOf, stageOf, unwritten } from '../for-tests'

const REPOSITORY = 'https://github.com/halden/tidewatch'
const COMMIT = { sha: '4f2a91c3d5e6f7a8b9c0d1e2f3a4b5c6d7e8f9a0', branch: 'plovin/stage-07-testing' }

/**
 * `checkOf` takes the names and tools from here, and `view07` builds `planned` from it in this
 * order. The last entry of a row is the text under a check that is still queued.
 */
const SUITE: [CheckKey, name: string, tool: string, queued: string][] = [
  ['lint', 'Lint', 'ESLint', 'ESLint'],
  ['typecheck', 'Typecheck', 'tsc', 'tsc'],
  ['unit', 'Unit tests', 'Vitest', 'Vitest'],
  ['build', 'Build & run', 'Docker', 'Docker'],
  ['semgrep', 'Semgrep', 'Semgrep', 'Semgrep'],
  ['sonarqube', 'SonarQube', 'SonarQube', 'Quality gate'],
  ['playwright', 'Playwright', 'Playwright', 'UI tests'],
  ['llm_review', 'LLM review', 'Claude Code', 'vs PRODUCT.md'],
]
/**
 * Keys that are left out, such as `lint` and `unit`, get `claude_code` in `checkOf`.
 */
const TOOL_IDS: Partial<Record<CheckKey, string>> = {
  build: 'docker',
  semgrep: 'semgrep',
  sonarqube: 'sonarqube',
  playwright: 'playwright',
  llm_review: 'claude_code',
}

/** A check that has passed without findings, unless `more` says otherwise. */
export function checkOf(key: CheckKey, more: Partial<CheckView> = {}): CheckView {
  // The key has to be in SUITE: the `!` only quiets the type checker, and a missing row would
  // throw here.
  const [, name, tool, queued] = SUITE.find(([each]) => each === key)!
  // Read before the result is built, because `open` and `sub` are derived from the findings.
  const findings = more.findings ?? []
  const open = findings.filter(({ resolution }) => resolution === 'open').length
  // Counts all findings, the resolved ones too. Three open and two settled ones give "5 findings",
  // which is why the Semgrep check in ENDED sets its own `sub`.
  const found = `${findings.length} finding${findings.length === 1 ? '' : 's'}`
  // `sub` takes the first case that fits: the queued text, the number of findings while one is
  // open, "2 findings resolved" when none is, or the tool’s name without findings. `more` is
  // spread last, so a value given by the caller wins over a derived one.
  return {
    key,
    id: `chk_${key}`,
    name,
    toolId: TOOL_IDS[key] ?? 'claude_code',
    tool,
    status: 'passed',
    summary: `${tool} found no problems`,
    sub: more.status === 'queued' ? queued : open ? found : findings.length ? `${found} resolved` : tool,
    progress: null,
    durationMs: 38_000,
    startedAt: ago(5),
    canceled: false,
    hasLooked: true,
    isOfProduct: false,
    findings,
    open,
    output: null,
    config: null,
    costUsd: 0,
    ...more,
  }
}

/**
 * A check that hasn’t started has no summary, duration or start time, so the defaults of a passed
 * one are cleared.
 */
export const queuedCheck = (key: CheckKey): CheckView =>
  checkOf(key, { status: 'queued', summary: null, durationMs: null, startedAt: null })

export const findingOf = (title: string, more: Partial<FindingView> = {}): FindingView => {
  // Taken out first because `url` is built from them as well. The defaults stand in only for
  // undefined: a `file` of null stays null, and `url` becomes null with it.
  const { file = 'src/nurse/note.tsx', line = 41 } = more
  // The id comes from the title: "Docker isn’t running" becomes `fnd_docker_isn_t_running`.
  // Findings that appear together need different titles, or their ids and React keys clash.
  return {
    id: `fnd_${title.toLowerCase().replaceAll(/\W+/g, '_')}`,
    check: 'semgrep',
    severity: 'high',
    title,
    file,
    line,
    rule: null,
    snippet: null,
    fixHint: null,
    resolution: 'open',
    resolutionReason: null,
    resolvedBy: null,
    resolvedAt: null,
    autoDismissed: false,
    superseded: false,
    fixable: true,
    fix: null,
    way: null,
    url: file && `${REPOSITORY}/blob/${COMMIT.sha}/${file}#L${line}`,
    ...more,
  }
}

/**
 * Only the fields that a dismissal changes, to be spread over a finding or passed to `findingOf`.
 */
export const dismissed = (reason: string): Partial<FindingView> => ({
  resolution: 'dismissed',
  resolutionReason: reason,
  resolvedBy: 'mbr_ines1234',
  resolvedAt: ago(4),
})

/**
 * Lines are one second apart from 14:06:48. The twelfth gets 14:06:59, so a longer list would run
 * past the last valid second.
 */
export const outputOf = (...lines: [level: LineLevel, text: string][]): OutputLine[] =>
  lines.map(([level, text], index) => ({ t: `14:06:${48 + index}`, level, text }))

/**
 * Builds a whole view from the few fields that a test cares about. Later spreads win: the base of
 * `unwritten(7)`, then the defaults here, then `more`.
 */
export function view07(more: Partial<Stage07View> = {}): Stage07View {
  // `counts` and `openFindings` are derived from these checks, so a test that passes only `checks`
  // gets matching numbers. Passing either number in `more` overrides the derived one.
  const checks = more.checks ?? []
  return {
    ...unwritten(7),
    runs: more.run ? [more.run] : [],
    workedSince: null,
    approves: { what: 'Run #9', mark: 'results-9' },
    checks,
    counts: countChecks(checks),
    openFindings: checks.reduce((sum, { open }) => sum + open, 0),
    gateReasons: [],
    live: null,
    fixQueue: [],
    commit: COMMIT,
    base: 'main',
    repositoryUrl: REPOSITORY,
    buildResult: null,
    gitError: null,
    pending: [],
    usersFiles: [],
    planned: SUITE.map(([key, name, tool]) => ({ key, name, tool })),
    featuresDoc: 'PRODUCT.md',
    testing: resolveTestingPolicy({}),
    ...more,
  }
}

/**
 * One high, one medium and one low, all open. The first takes its severity, file and line from the
 * defaults of `findingOf`. The summary of the Semgrep check in ENDED names the same numbers, so
 * change them together.
 */
export const SEMGREP = [
  findingOf('A patient’s note is put into the page as HTML', {
    rule: 'react-dangerouslysetinnerhtml',
    snippet: '<div className={styles.note} dangerouslySetInnerHTML={{ __html: note.text }} />',
    fixHint: 'Show the note as text, or clean it before it is stored.',
  }),
  findingOf('The session cookie also goes over plain HTTP', {
    severity: 'medium',
    file: 'src/auth/session.ts',
    line: 18,
    rule: 'cookie-session-no-secure',
    snippet: "response.cookie('session', token, { httpOnly: true })",
    fixHint: 'Set secure: true on the cookie.',
  }),
  findingOf('A patient’s name is written to the log', {
    severity: 'low',
    file: 'src/answers/sync.ts',
    line: 77,
    rule: 'sensitive-data-in-log',
    // biome-ignore lint/suspicious/noTemplateCurlyInString: that is the code
    snippet: 'log.info(`Synced the answers of ${patient.name}`)',
    fixHint: 'Log the patient’s id in place of the name.',
  }),
]
/**
 * One finding for each way of being resolved, dismissed and fixed. They are listed with a check
 * but don’t add to its `open`.
 */
const SETTLED = [
  findingOf('A test key stands in the code', { ...dismissed('Test or example code'), severity: 'medium' }),
  findingOf('A redirect follows any address', {
    resolution: 'fixed',
    fix: { status: 'done', taskId: 'tsk_1', commit: '8c1d2e4f90ab', reason: null, costUsd: 0.12 },
  }),
]
const UNIT = findingOf('A nurse sees what changed since the last visit', {
  check: 'unit',
  file: 'src/nurse/visit.test.ts',
  line: 22,
  snippet: 'AssertionError: expected 2 to be 3',
})
/**
 * A problem of the setup, not of the code: it has no file to link to, can’t be fixed by an agent,
 * and carries a way to the integrations instead.
 */
const DOCKER = findingOf('Docker isn’t running', {
  check: 'build',
  file: null,
  line: null,
  url: null,
  rule: 'plovin.setup.docker',
  fixable: false,
  way: inIntegrations('docker'),
  fixHint: 'Start Docker, then run the check again.',
})

/**
 * The output of the SonarQube check while it runs. Only `running` passes it on; the other views
 * keep `live` at null.
 */
const live = {
  key: 'check:sonarqube',
  title: 'sonarqube · live',
  lines: outputOf(
    ['cmd', '$ sonar-scanner -Dsonar.projectKey=halden_clinic-intake'],
    ['info', '412 files indexed'],
    ['info', 'Quality profile for ts: Sonar way'],
    ['warn', 'No coverage report in coverage/lcov.info'],
    ['info', 'Analysis report uploaded in 214 ms'],
    ['info', 'Background task in progress'],
  ),
}

/**
 * The first five checks, shared by `running` and, through RESULTS, by the later views. Their open
 * findings are 1 + 1 + 3 = 5, the number that the gate reasons spell out by hand.
 */
const ENDED = [
  checkOf('lint'),
  checkOf('typecheck', { durationMs: 21_000 }),
  checkOf('unit', {
    status: 'failed',
    findings: [UNIT],
    durationMs: 72_000,
    summary: '1 of 48 tests failed',
  }),
  checkOf('build', {
    status: 'failed',
    findings: [DOCKER],
    durationMs: null,
    summary: 'Docker isn’t running',
  }),
  checkOf('semgrep', {
    status: 'needs_review',
    findings: [...SEMGREP, ...SETTLED],
    sub: '3 findings',
    durationMs: 54_000,
    summary: '1 high, 1 medium, 1 low in 212 files',
  }),
]

/**
 * The stage with the gate that pauses on failure, pointing to run 9, the same run that `runOf(9)`
 * gives.
 */
const gated = (status: 'running' | 'needs_review') =>
  stageOf(7, { status, gateMode: 'pause_on_failure', lastRunId: 'run_9' })

/** The sixth of eight checks runs. */
export const running = view07({
  stage: gated('running'),
  run: runOf(9),
  phase: 'running',
  working: { since: ago(4), activity: 'SonarQube · running…', check: 'sonarqube', fix: null },
  checks: [
    ...ENDED,
    checkOf('sonarqube', { status: 'running', sub: 'Quality gate', summary: null, durationMs: null }),
    queuedCheck('playwright'),
    queuedCheck('llm_review'),
  ],
  gateReasons: ['Checks are still running.', '5 open findings must be dismissed or fixed.'],
  live,
})

const reviewed = runOf(9, { status: 'needs_review', durationMs: 312_000, finishedAt: ago(1) })

/**
 * All eight checks have ended: five passed, two failed and one needs review.
 */
const RESULTS = [
  ...ENDED,
  checkOf('sonarqube'),
  checkOf('playwright'),
  checkOf('llm_review', { costUsd: 0.42 }),
]
/**
 * Shared by `review` and `ready`. The cost is the 0.42 of the LLM review plus the 0.12 of the fix
 * in SETTLED.
 */
const inReview = { stage: gated('needs_review'), run: reviewed, costUsd: 0.54 }

/** Every check has run, and three have found something. */
export const review = view07({
  ...inReview,
  phase: 'review',
  checks: RESULTS,
  gateReasons: ['5 open findings must be dismissed or fixed.'],
})

/**
 * Dismisses what is still open in a check and leaves its status alone, so a failed check with
 * settled findings still counts as failed in `ready`.
 */
const settle = (check: CheckView): CheckView => {
  // Findings that were resolved before keep their own resolution and reason, such as the fixed one
  // in SETTLED.
  const findings = check.findings.map(each =>
    each.resolution === 'open' ? { ...each, ...dismissed('Accepted risk for the MVP') } : each,
  )
  // `checkOf` isn’t run again, so `open` and `sub` are set by hand. Semgrep ends with "5
  // resolved", while Lint, without findings, shows "ESLint".
  return { ...check, findings, open: 0, sub: findings.length ? `${findings.length} resolved` : check.tool }
}

/** Whatever was found is settled. */
export const ready = view07({ ...inReview, phase: 'ready', checks: RESULTS.map(settle) })

/**
 * Starts from `ready`, so the settled checks and the cost stay. `approves` is null because nothing
 * is left to approve.
 */
export const approved = view07({
  ...ready,
  phase: 'approved',
  stage: stageOf(7, APPROVED),
  run: { ...reviewed, status: 'done' },
  approves: null,
})
