/** What stage 06 shows of itself on its way from the build plan to the last merged phase, for the tests of its screen. */
import type { CommitRow, PhaseView, Stage06View, TaskView } from '../../../main/stages/build/phases/records'
import type { CheckEntry, PullRequestReport } from '../../../main/stages/build/pull-request/records'
import { APPROVED, ago, runOf, stageOf, unwritten } from '../for-tests'

export { ago } from '../for-tests'

/**
 * Shared by the links of commits, pull requests and checks and by the view's `repositoryUrl`, so
 * that all of them point into the same repository.
 */
const REPOSITORY = 'https://github.com/halden/tidewatch'

/** `number` as in "VASK-7". */
export const taskOf = (number: number, title: string, more: Partial<TaskView> = {}): TaskView => {
  // Three digits, as the ids in `dependsOn`, `focus` and the commits' `task` have: 24 becomes
  // "024", while the label stays "VASK-24". The file's name is put together from both parts, so
  // "Confirm an alarm" gives "024-confirm-an-alarm.md".
  const vaskId = String(number).padStart(3, '0')
  // A pending task that nobody has touched. `more` is spread last here and in the other makers,
  // and replaces whole fields: a list given there isn't joined with the default one.
  return {
    vaskId,
    label: `VASK-${number}`,
    title,
    feature: 'Storm alarm',
    area: 'backend',
    priority: 'high',
    estimate: '2h',
    dependsOn: [],
    file: `.vask/tasks/feature-storm-alarm/${vaskId}-${title.toLowerCase().replaceAll(/\W+/g, '-')}.md`,
    vaskStatus: 'aberta',
    status: 'pending',
    files: [],
    steps: [],
    reason: null,
    startedAt: null,
    finishedAt: null,
    tokens: 0,
    costUsd: 0,
    commit: null,
    thread: [],
    question: null,
    ...more,
  }
}

/** Each begins when the one before has ended: `since` minutes ago. */
export const doneTask = (
  number: number,
  title: string,
  since: number,
  more: Partial<TaskView> = {},
): TaskView =>
  taskOf(number, title, {
    vaskStatus: 'fechada',
    status: 'done',
    files: ['src/alarm/levels.ts', 'src/alarm/levels.test.ts', 'src/alarm/index.ts'],
    startedAt: ago(since),
    finishedAt: ago(since - 8),
    tokens: 94_000,
    costUsd: 0.41,
    commit: `${number}c1d2e4f90ab37c5d6e7f8091a2b3c4d5e6f7a8`.slice(0, 40),
    ...more,
  })

/**
 * A pushed commit from so many minutes ago. It belongs to no task unless `task` names one.
 */
export const commitRowOf = (subject: string, minutes: number, more: Partial<CommitRow> = {}): CommitRow => {
  // The minutes lead the hash, which keeps commits of different ages apart: 52 gives "528c1d2e…",
  // 42 gives "428c1d2e…". Two commits of the same age would share a hash, so give one of them its
  // own `sha` if a test needs both. The cut keeps the usual 40 characters.
  const sha = `${minutes}8c1d2e4f90ab37c5d6e7f8091a2b3c4d5e6f7a8b9`.slice(0, 40)
  return {
    sha,
    subject,
    at: ago(minutes),
    additions: 96,
    deletions: 12,
    files: 3,
    pushed: true,
    url: `${REPOSITORY}/commit/${sha}`,
    task: null,
    ...more,
  }
}

/**
 * The field can be null in a phase; the maker's type rules that out, so its result can be used
 * without a check. Open and no draft by default.
 */
export const pullRequestOf = (
  number: number,
  more: Partial<NonNullable<PhaseView['pullRequest']>> = {},
): NonNullable<PhaseView['pullRequest']> => ({
  number,
  url: `${REPOSITORY}/pull/${number}`,
  draft: false,
  state: 'open',
  ...more,
})

/**
 * A phase that hasn't begun: no tasks, branch, pull request, checks or commits. The id follows
 * from the number, "phs_2" for phase 2, and the mark of the approval in `review` starts with the
 * same id, so both have to change together.
 */
export const phaseOf = (number: number, name: string, more: Partial<PhaseView> = {}): PhaseView => ({
  id: `phs_${number}`,
  number,
  name,
  goal: `${name}, ready to be used.`,
  status: 'pending',
  features: ['Storm alarm', 'Tide table'],
  exitCriteria: ['A warden is warned within a minute.', 'The tide of the next week can be read offline.'],
  tasks: [],
  branch: null,
  pullRequest: null,
  checks: null,
  commits: [],
  startedAt: null,
  finishedAt: null,
  costUsd: 0,
  agent: null,
  ...more,
})

/**
 * A passed check. Its id comes from the name, "browser tests" giving "check_browser_tests", so
 * names within one report must differ for the ids to differ.
 */
export const checkOf = (name: string, more: Partial<CheckEntry> = {}): CheckEntry => ({
  id: `check_${name.replaceAll(' ', '_')}`,
  name,
  state: 'passed',
  durationMs: 38_000,
  url: `${REPOSITORY}/actions/runs/41`,
  excerpt: null,
  actions: true,
  ...more,
})

/** For phase 2, with every check passed. */
export const reportOf = (more: Partial<PullRequestReport> = {}): PullRequestReport => ({
  phase: 2,
  number: 18,
  url: `${REPOSITORY}/pull/18`,
  title: 'Phase 2 · Storm alarm — Tidewatch MVP',
  head: 'plovin/stage-06-phase-2-storm-alarm',
  base: 'main',
  headSha: 'd94e7b12e4f90ab37c5d6e7f8091a2b3c4d5e6f7',
  state: 'open',
  draft: false,
  commits: 5,
  additions: 1612,
  deletions: 141,
  files: 38,
  mergeable: 'clean',
  behindBy: 0,
  conflicts: [],
  ci: {
    state: 'success',
    total: 3,
    passed: 3,
    failed: 0,
    running: 0,
    provider: 'GitHub Actions',
    runNumber: 41,
    durationMs: 184_000,
  },
  checks: [checkOf('browser tests', { durationMs: 184_000 }), checkOf('lint'), checkOf('unit tests')],
  review: { approvals: 0, changesRequested: 0 },
  problems: [],
  signature: 'd94e7b1:open',
  canRerun: false,
  canFix: false,
  checkedAt: ago(0),
  ...more,
})

/** The same, held up by one red check. */
export const blockedReport = (more: Partial<PullRequestReport> = {}): PullRequestReport => {
  // Made without `more`, which is applied only at the end. The red check goes first and replaces
  // the green one of the same name: the slice keeps "browser tests" and "lint" and drops "unit
  // tests". That leaves three checks, one failed and two passed, as the numbers in `ci` and the
  // text in `problems` say.
  const green = reportOf()
  return {
    ...green,
    ci: { ...green.ci, state: 'failure', passed: 2, failed: 1 },
    checks: [
      checkOf('unit tests', {
        state: 'failed',
        durationMs: 95_000,
        excerpt: [
          { kind: 'err', text: 'FAIL src/alarm/levels.test.ts › warns once a storm' },
          { kind: 'text', text: '  AssertionError: expected 3 to be 1' },
          { kind: 'text', text: '  Tests  1 failed | 186 passed (187)' },
        ],
      }),
      ...green.checks.slice(0, 2),
    ],
    problems: ['1 of 3 checks failing'],
    signature: 'd94e7b1:open:unit',
    canRerun: true,
    canFix: true,
    ...more,
  }
}

/** Before the start, unless more is told. */
export const view06 = (more: Partial<Stage06View> = {}): Stage06View => ({
  ...unwritten(6),
  asksForFiles: false,
  approves: null,
  singlePhase: false,
  unplanned: null,
  phases: [phaseOf(1, 'Tide table'), phaseOf(2, 'Storm alarm'), phaseOf(3, 'Duty rota')],
  current: 1,
  pausing: false,
  paused: false,
  waiting: null,
  options: { stopAfterTask: false },
  focus: null,
  terminal: [],
  tokens: 0,
  totalCostUsd: 0,
  base: 'main',
  repositoryUrl: REPOSITORY,
  settings: { draftPullRequests: true, requireGreenChecks: false },
  gitError: null,
  recovery: null,
  fixes: null,
  interrupted: null,
  report: null,
  fix: null,
  loopReturn: null,
  ...more,
})

/**
 * A finished phase with a single task, numbered ten times the phase: phase 1 has VASK-10, phase 3
 * has VASK-30, which keeps clear of 21 to 25 in the second phase. The times fit together: begun
 * 2010 minutes ago, the task from 2000 to 1992, its commit at 1992, checks and merge at 1900. All
 * merged phases share these times, so they can't be told apart by age.
 */
const merged = (number: number, name: string, pr: number) =>
  phaseOf(number, name, {
    status: 'merged',
    tasks: [doneTask(number * 10, `Lay out the ${name.toLowerCase()}`, 2000)],
    branch: `plovin/stage-06-phase-${number}-${name.toLowerCase().replaceAll(' ', '-')}`,
    pullRequest: pullRequestOf(pr, { state: 'merged' }),
    checks: { state: 'success', summary: 'All 3 checks passed', checkedAt: ago(1900) },
    commits: [commitRowOf(`feat: lay out the ${name.toLowerCase()}`, 1992)],
    startedAt: ago(2010),
    finishedAt: ago(1900),
    costUsd: 2.31,
    agent: 'claude_code',
  })

/**
 * A done task takes eight minutes, so these end 52, 42 and 32 minutes ago.
 */
const DONE = [
  doneTask(21, 'Read the gauges every minute', 60),
  doneTask(22, 'Tell a storm from a spring tide', 50),
  doneTask(23, 'Send the alarm to whoever is on duty', 40),
]
/**
 * Each commit is as old as the end of its task above: 60 − 8 = 52 for task "021". Change the times
 * in one list, and the other has to follow.
 */
const COMMITS = [
  commitRowOf('feat(alarm): read the gauges every minute', 52, { task: '021' }),
  commitRowOf('feat(alarm): tell a storm from a spring tide', 42, { task: '022' }),
  commitRowOf('feat(alarm): send the alarm to whoever is on duty', 32, { task: '023' }),
]

/** The second of three phases, with its fourth task of five as given. */
const second = (fourth: TaskView, more: Partial<PhaseView> = {}) =>
  phaseOf(2, 'Storm alarm', {
    status: 'building',
    tasks: [...DONE, fourth, taskOf(25, 'Keep a log of alarms', { dependsOn: ['023', '024'] })],
    branch: 'plovin/stage-06-phase-2-storm-alarm',
    pullRequest: pullRequestOf(18, { draft: true }),
    commits: COMMITS,
    startedAt: ago(72),
    costUsd: 1.64,
    agent: 'claude_code',
    ...more,
  })

/**
 * One step of each status, in the order in which they are worked through, so a screen shows done,
 * active and pending side by side.
 */
const STEPS: TaskView['steps'] = [
  { key: '1', label: 'Read what an alarm knows', status: 'done' },
  { key: '2', label: 'Let a warden confirm it', status: 'active' },
  { key: '3', label: 'Test and commit', status: 'pending' },
]
/**
 * Tokens and costs are the same as those of the view in `inPhase2`, and the start is the same
 * eleven minutes ago as `working.since` in `building`. Keep them alike, or the task and the stage
 * would contradict each other on the screen.
 */
const STARTED = { startedAt: ago(11), tokens: 186_000, costUsd: 0.84, steps: STEPS }
/**
 * Always number 24, because `focus`, `waiting` and `recovery` name the task as "024", and the
 * fifth task depends on it. The callers add only what sets their situation apart, such as the
 * status or a question.
 */
const fourth = (more: Partial<TaskView>) =>
  taskOf(24, 'Confirm an alarm', { ...STARTED, files: ['src/alarm/confirm.ts'], ...more })

/**
 * One object for both `run` and `runs`, so that the current run is also found in the list.
 */
const running = runOf(7, { id: 'run_7', stageNumber: 6 })
/**
 * The common ground of the views from `building` to `approved`: phase 1 merged, phase 2 as given,
 * phase 3 still to come. The total cost is the sum of the phases, 2.31 for the merged one and 1.64
 * for the second, which makes 3.95; `approved` has three merged phases and so 3 × 2.31 = 6.93.
 * `more` comes last, so a view can replace the phases, the run's status or the terminal as a
 * whole.
 */
const inPhase2 = (phase: PhaseView, more: Partial<Stage06View> = {}): Stage06View =>
  view06({
    stage: stageOf(6, { status: 'running' }),
    run: running,
    runs: [running],
    phase: 'building',
    phases: [merged(1, 'Tide table', 12), phase, phaseOf(3, 'Duty rota')],
    current: 2,
    focus: { phase: 2, task: '024' },
    terminal: [
      { kind: 'tool', text: '● Read src/alarm/levels.ts' },
      { kind: 'text', text: 'I’ll let a warden confirm an alarm with one tap.' },
      { kind: 'tool', text: '● Write src/alarm/confirm.ts' },
      { kind: 'add', text: '  + export const confirm = (alarm: Alarm, by: Warden) =>' },
      { kind: 'tool', text: '● Bash npm test -- confirm' },
      { kind: 'ok', text: '  ✓ 6 tests passed' },
    ],
    tokens: 186_000,
    costUsd: 0.84,
    totalCostUsd: 3.95,
    model: 'Claude Code · claude-sonnet',
    ...more,
  })

/**
 * All three phases are pending and the first is the current one; no run, focus or output is set
 * here.
 */
export const notStarted = view06()

/** The agent works on the fourth task of the second phase. */
export const building = inPhase2(second(fourth({ status: 'in_progress' })), {
  working: {
    since: ago(11),
    activity: 'Claude Code runs the tests…',
    phase: 2,
    task: '024',
    planning: false,
    liveInput: true,
  },
})

/**
 * Stands both in the task's `question` and as the last entry of its thread, which have to say the
 * same.
 */
const QUESTION = 'May a warden take a confirmation back?'

/** The agent has asked something, and waits. */
export const asking = inPhase2(
  second(
    fourth({
      status: 'in_progress',
      question: QUESTION,
      thread: [
        {
          id: 'm1',
          from: 'user',
          at: ago(9),
          text: 'Wardens wear gloves: one big button.',
          mode: 'comment',
          status: 'answered',
        },
        {
          id: 'r1',
          from: 'agent',
          at: ago(8),
          text: 'Noted for this task and the next ones.',
          kind: 'noted',
          commit: null,
        },
        { id: 'r2', from: 'agent', at: ago(2), text: QUESTION, kind: 'question', commit: null },
      ],
    }),
  ),
  { waiting: { phase: 2, task: '024', reason: 'question' }, waits: 'Your answer' },
)

/** The agent has given a task up. */
export const failed = inPhase2(
  second(fourth({ status: 'failed', reason: 'The tests still fail: 2 of 8 in confirm.test.ts.' })),
  {
    error: 'VASK-24 failed: The tests still fail: 2 of 8 in confirm.test.ts.',
    recovery: { kind: 'task', phase: 2, task: '024' },
  },
)

/**
 * Both remaining tasks are done now. The `tasks` given here replace the list that `second` puts
 * together, in which the fifth would still be pending. The times go on from the earlier ones: task
 * 24 ends 30 − 8 = 22 minutes ago and task 25 ends 12 minutes ago, each with a commit of that age,
 * and the phase finishes with the last of them. The pull request is no longer a draft, as it is up
 * for approval.
 */
const complete = second(doneTask(24, 'Confirm an alarm', 30), {
  status: 'review',
  tasks: [...DONE, doneTask(24, 'Confirm an alarm', 30), doneTask(25, 'Keep a log of alarms', 20)],
  pullRequest: pullRequestOf(18),
  checks: { state: 'success', summary: 'All 3 checks passed', checkedAt: ago(0) },
  commits: [
    ...COMMITS,
    commitRowOf('feat(alarm): confirm an alarm', 22, { task: '024' }),
    commitRowOf('feat(alarm): keep a log of alarms', 12, { task: '025' }),
  ],
  finishedAt: ago(12),
})

/** The second phase is up for approval, and all is green. */
export const review = inPhase2(complete, {
  stage: stageOf(6, { status: 'needs_review' }),
  phase: 'review',
  focus: { phase: 2, task: '025' },
  report: reportOf(),
  waits: 'Your review of phase 2',
  approves: { what: 'Phase 2 · Storm alarm', mark: 'phs_2:d94e7b1' },
})

/** The same, held up by a red check. */
export const blocked: Stage06View = {
  ...review,
  phases: review.phases.map(phase =>
    phase.number === 2
      ? { ...phase, checks: { state: 'failure', summary: '1 of 3 checks failed', checkedAt: ago(0) } }
      : phase,
  ),
  report: blockedReport(),
}

/** Every phase is merged, and the stage itself is approved. */
export const approved = inPhase2(merged(2, 'Storm alarm', 18), {
  stage: stageOf(6, APPROVED),
  phase: 'approved',
  phases: [merged(1, 'Tide table', 12), merged(2, 'Storm alarm', 18), merged(3, 'Duty rota', 23)],
  current: null,
  focus: null,
  terminal: [],
  tokens: 0,
  costUsd: 0,
  totalCostUsd: 6.93,
})

/** Every phase is merged, but the stage’s own approval is missing yet. */
export const allMerged: Stage06View = {
  ...approved,
  stage: stageOf(6, { status: 'needs_review' }),
  phase: 'review',
  current: 3,
  waits: 'Your approval of the stage',
  approves: { what: 'Implementation', mark: 'stage' },
}
