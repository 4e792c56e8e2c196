// Asks GitHub how a phase's pull request stands: what its checks and reviewers say, whether it can be merged, and what stands
// in its way.

import { plural } from '../../../../common/amounts'
import { mayPass } from '../../../core/may-pass'
import { github, type PhaseConflicts } from '../../../git'
import { excerptFor, excerptLine } from './excerpt'
import type { CheckEntry, CheckState, CiSummary, PullRequestReport } from './records'

interface ReportInput {
  /** "owner/name" */
  repository: string
  number: number
  /** The phase's number. */
  phase: number
  /**
   * Looks for conflicts in the checkout. Called only when GitHub speaks of conflicts or missing commits. Null: there is no
   * checkout.
   */
  conflicts(): Promise<Pick<PhaseConflicts, 'behind' | 'conflicts'> | null>
}

/** Throws when the pull request itself can't be read. */
export async function buildReport({
  repository,
  number,
  phase,
  conflicts,
}: ReportInput): Promise<PullRequestReport> {
  const read = await github.getPullRequest(repository, number)
  if (!read.ok) throw new Error(read.error.message)
  const pull = read.data
  const [reviews, { checks, ci, runs }] = await Promise.all([
    github.pullRequestReviews(repository, number),
    readChecks(repository, pull.headSha),
  ])
  const review = reviews.ok
    ? reviews.data
    : { approvals: 0, changesRequested: 0, unread: reviews.error.message }

  let mergeable = mergeabilityOf(pull)
  const local = hasDiverged(mergeable) ? await conflicts().catch(() => null) : null
  // The checkout has no conflict: GitHub hasn't looked again since the last push.
  if (mergeable === 'conflicts' && local?.behind === 0 && !local.conflicts.length) mergeable = 'unknown'

  const state = {
    number,
    state: pull.state,
    base: pull.baseRef,
    headSha: pull.headSha,
    mergeable,
    behindBy: local?.behind ?? null,
    conflicts: local?.conflicts ?? [],
    ci,
    checks,
    review,
  }
  return {
    phase,
    ...state,
    url: pull.url,
    title: pull.title,
    head: pull.headRef,
    draft: pull.draft,
    commits: pull.commits,
    additions: pull.additions,
    deletions: pull.deletions,
    files: pull.changedFiles,
    problems: problemsOf(state),
    signature: signatureOf(state),
    canRerun: runs.some(hasFailed),
    canFix: pull.state === 'open' && (hasDiverged(mergeable) || ci.failed > 0),
    checkedAt: new Date().toISOString(),
  }
}

// ── Checks ───────────────────────────────────────────────────────────────────────────────────────────────────────

async function readChecks(repository: string, sha: string) {
  const answers = await askForChecks(repository, sha)
  const { jobs, statuses, runs } = answers
  const checks: CheckEntry[] = []
  for (const job of jobs) checks.push(await checkOf(repository, job))
  checks.push(...statuses.map(checkOfStatus))
  checks.push(...runs.filter(run => isBroken(run, jobs)).map(brokenRun))
  checks.sort(
    (one, other) =>
      ORDER.indexOf(one.state) - ORDER.indexOf(other.state) || one.name.localeCompare(other.name),
  )

  const ci = summarize(checks, answers)
  if (ci.state === 'none' && answers.areJobsRead && (await areAwaited(repository, sha, runs))) {
    ci.state = 'pending'
  } else if (checks.length) {
    withChecks.add(repository)
  }
  return { checks, ci, runs }
}

interface CheckAnswers {
  jobs: readonly github.CheckRun[]
  statuses: readonly github.CommitStatus[]
  runs: readonly github.WorkflowRunInfo[]
  areJobsRead: boolean
  /** Why GitHub hasn't told everything. */
  unread?: string
}

async function askForChecks(repository: string, sha: string): Promise<CheckAnswers> {
  if (!sha) return { jobs: [], statuses: [], runs: [], areJobsRead: false }
  const [checkRuns, workflowRuns] = await Promise.all([
    github.commitCheckRuns(repository, sha),
    github.workflowRuns(repository, sha),
  ])
  const runs = workflowRuns.ok ? workflowRuns.data : []
  if (!checkRuns.ok) {
    return { jobs: [], statuses: [], runs, areJobsRead: false, unread: checkRuns.error.message }
  }
  const { runs: jobs, statuses, unseenReason } = checkRuns.data
  return {
    jobs,
    statuses,
    runs,
    areJobsRead: true,
    unread: workflowRuns.ok ? unseenReason : workflowRuns.error.message,
  }
}

function summarize(checks: readonly CheckEntry[], { jobs, statuses, runs, unread }: CheckAnswers): CiSummary {
  const count = (...states: CheckState[]) => checks.filter(({ state }) => states.includes(state)).length
  const failed = count('failed')
  const running = count('running', 'queued')
  const hasActions = checks.some(({ actions }) => actions)
  const otherProvider = jobs[0]?.app ?? (statuses.length ? 'Commit statuses' : null)
  const [newestRun] = runs
  const ci: CiSummary = {
    state: 'none',
    total: checks.length,
    passed: count('passed', 'skipped'),
    skipped: count('skipped'),
    failed,
    running,
    provider: hasActions ? 'GitHub Actions' : otherProvider,
    runNumber: newestRun?.number ?? null,
    durationMs: newestRun
      ? spanMs(newestRun.startedAt, isOver(newestRun) ? newestRun.updatedAt : null)
      : null,
    ...(unread && { unread }),
  }
  if (failed) ci.state = 'failure'
  else if (running) ci.state = 'pending'
  else if (checks.length) ci.state = 'success'

  // All checks are done, but GitHub's run isn't. That is also so when a quick service is done before the first job begins.
  if (checks.length && !running && runs.some(run => !isOver(run))) {
    ci.ending = true
    if (ci.state === 'success') ci.state = 'pending'
  }
  return ci
}

/** In this order, the checks are shown. */
const ORDER: readonly CheckState[] = ['failed', 'running', 'queued', 'passed', 'skipped']

const WAITING = ['queued', 'pending', 'waiting', 'requested']

function checkState({ status, conclusion }: Pick<github.CheckRun, 'status' | 'conclusion'>): CheckState {
  if (WAITING.includes(status)) return 'queued'
  if (status !== 'completed') return 'running'
  if (conclusion === 'success') return 'passed'
  return conclusion === 'skipped' || conclusion === 'neutral' ? 'skipped' : 'failed'
}

async function checkOf(repository: string, job: github.CheckRun): Promise<CheckEntry> {
  const state = checkState(job)
  return {
    id: `run-${job.id}`,
    name: job.name,
    state,
    durationMs: state === 'queued' || state === 'skipped' ? null : spanMs(job.startedAt, job.completedAt),
    url: job.url,
    excerpt: state === 'failed' ? await excerptFor(repository, job) : null,
    actions: job.app === 'github-actions',
  }
}

function stateOfStatus(word: string): CheckState {
  if (word === 'success') return 'passed'
  return word === 'pending' ? 'running' : 'failed'
}

/** Services without checks of their own set a status on the commit. */
function checkOfStatus({ context, state: word, description, url }: github.CommitStatus): CheckEntry {
  const state = stateOfStatus(word)
  return {
    id: `status-${context}`,
    name: context,
    state,
    durationMs: null,
    url,
    excerpt: state === 'failed' && description ? [{ kind: 'err', text: excerptLine(description) }] : null,
    actions: false,
  }
}

/** Whether GitHub couldn't even start the workflow: then its run has failed, but has no jobs of which one could have. */
const isBroken = (run: github.WorkflowRunInfo, jobs: readonly github.CheckRun[]): boolean =>
  hasFailed(run) &&
  run.conclusion !== 'cancelled' &&
  !jobs.some(({ url }) => url?.includes(`/runs/${run.id}/`))

/** Such a run as a check of its own, since it would show nowhere else. */
const brokenRun = ({ id, name, htmlUrl, path }: github.WorkflowRunInfo): CheckEntry => ({
  id: `workflow-${id}`,
  name,
  state: 'failed',
  durationMs: null,
  url: htmlUrl,
  excerpt: [{ kind: 'err', text: excerptLine(`GitHub couldn’t start the workflow ${path ?? name}.`) }],
  actions: false,
})

/** The time between the two, or until now when there is no end. Null when the beginning is missing, or later than the end. */
function spanMs(from: string | null, to: string | null): number | null {
  const span = (to ? Date.parse(to) : Date.now()) - Date.parse(from ?? '')
  return span >= 0 ? span : null
}

const isOver = ({ status }: github.WorkflowRunInfo) => status === 'completed'

/** Whether the run is over and has failed jobs, which can be run again. */
export const hasFailed = (run: github.WorkflowRunInfo): boolean =>
  isOver(run) && ['failure', 'timed_out', 'cancelled', 'startup_failure'].includes(run.conclusion ?? '')

// ── Checks that are still to come ────────────────────────────────────────────────────────────────────────────────

/**
 * GitHub starts the checks some seconds after a push. After this time none are expected: not every workflow is for pull
 * requests.
 */
const BEGINNING_MS = 120_000

/** Repositories whose commits have had checks before. */
const withChecks = new Set<string>()

/** When each commit was first seen without checks. */
const firstSeen = new Map<string, number>()

/** Whether a commit that has no checks will probably get some. */
async function areAwaited(
  repository: string,
  sha: string,
  runs: readonly github.WorkflowRunInfo[],
): Promise<boolean> {
  if (runs.some(run => !isOver(run))) return true
  const since = firstSeen.get(sha) ?? Date.now()
  firstSeen.set(sha, since)
  if (Date.now() - since >= BEGINNING_MS) return false
  if (withChecks.has(repository)) return true
  const workflows = await github.listWorkflows(repository)
  return workflows.ok ? workflows.data.some(({ state }) => state === 'active') : mayPass(workflows.error)
}

// ── What stands in the way ───────────────────────────────────────────────────────────────────────────────────────

function mergeabilityOf({
  state,
  mergeable,
  mergeableState: word,
}: github.PullRequestDetails): PullRequestReport['mergeable'] {
  if (state !== 'open') return 'clean'
  if (word === 'dirty' || mergeable === false) return 'conflicts'
  if (word === 'behind' || word === 'blocked') return word
  return word === 'unknown' || mergeable === null ? 'unknown' : 'clean'
}

const hasDiverged = (mergeable: PullRequestReport['mergeable']): boolean =>
  mergeable === 'conflicts' || mergeable === 'behind'

/** The part of a report from which the rest follows. */
type PullRequestState = Pick<
  PullRequestReport,
  | 'number'
  | 'state'
  | 'base'
  | 'headSha'
  | 'mergeable'
  | 'behindBy'
  | 'conflicts'
  | 'ci'
  | 'checks'
  | 'review'
>

/** What stands in the way of merging, in words for the user. */
export function problemsOf(report: PullRequestState): string[] {
  const { number, state, base, mergeable, behindBy, conflicts, ci, review } = report
  if (state === 'closed') return [`PR #${number} was closed on GitHub`]
  if (state === 'merged') return []
  const problems: string[] = []
  if (mergeable === 'conflicts') {
    problems.push(
      conflicts.length ? `${plural(conflicts.length, 'conflict')} with ${base}` : `Conflicts with ${base}`,
    )
  }
  if (mergeable === 'behind') {
    problems.push(behindBy ? `Behind ${base} by ${plural(behindBy, 'commit')}` : `Behind ${base}`)
  }
  if (ci.failed) problems.push(`${ci.failed} of ${plural(ci.total, 'check')} failing`)
  if (review.changesRequested) {
    problems.push(`Changes requested by ${plural(review.changesRequested, 'reviewer')}`)
  }
  return problems
}

/**
 * Changes when there is something new to show. It has the failed checks' ids and not their names: a check that is run again and
 * fails again is something new.
 */
function signatureOf(report: PullRequestState): string {
  const { headSha, state, mergeable, conflicts, checks, review } = report
  const conflictPaths = conflicts.map(({ path }) => path).join()
  const failedIds = checks.flatMap(check => (check.state === 'failed' ? check.id : [])).join()
  return [
    headSha,
    state,
    hasDiverged(mergeable) ? `${mergeable}:${conflictPaths}` : '',
    failedIds,
    review.changesRequested,
  ].join('|')
}
