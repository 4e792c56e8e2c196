// How a phase's pull request stands on GitHub: what its checks and reviewers say, whether it can be merged, and what
// stands in its way.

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
  /** Asked only when GitHub speaks of conflicts or missing commits. */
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
  const isOpen = pull.state === 'open'
  let mergeable = mergeabilityOf(pull)
  const apart =
    mergeable === 'conflicts' || mergeable === 'behind' ? await conflicts().catch(() => null) : null
  // GitHub hasn't looked again since the last push.
  if (mergeable === 'conflicts' && apart?.behind === 0 && !apart.conflicts.length) mergeable = 'unknown'
  const stands = {
    number,
    state: pull.state,
    base: pull.baseRef,
    headSha: pull.headSha,
    mergeable,
    behindBy: apart?.behind ?? null,
    conflicts: apart?.conflicts ?? [],
    ci,
    checks,
    review,
  }
  return {
    phase,
    ...stands,
    url: pull.url,
    title: pull.title,
    head: pull.headRef,
    draft: pull.draft,
    commits: pull.commits,
    additions: pull.additions,
    deletions: pull.deletions,
    files: pull.changedFiles,
    problems: problemsOf(stands),
    signature: signatureOf(stands),
    canRerun: runs.some(hasFailed),
    canFix: isOpen && (mergeable === 'conflicts' || mergeable === 'behind' || ci.failed > 0),
    checkedAt: new Date().toISOString(),
  }
}

// ── Checks ───────────────────────────────────────────────────────────────────────────────────────────────────────

async function readChecks(repository: string, sha: string) {
  const [read, listed] = sha
    ? await Promise.all([github.commitCheckRuns(repository, sha), github.workflowRuns(repository, sha)])
    : []
  const { runs: jobs, statuses } = read?.ok ? read.data : { runs: [], statuses: [] }
  const runs = listed?.ok ? listed.data : []
  const checks: CheckEntry[] = []
  for (const job of jobs) checks.push(await checkOf(repository, job))
  checks.push(...statuses.map(statusOf), ...runs.filter(run => isBroken(run, jobs)).map(brokenRun))
  checks.sort(
    (one, other) =>
      ORDER.indexOf(one.state) - ORDER.indexOf(other.state) || one.name.localeCompare(other.name),
  )

  const refused = [read, listed].flatMap(answer => (answer && !answer.ok ? answer.error.message : []))[0]
  const unread = refused ?? (read?.ok ? read.data.unseenReason : undefined)
  const count = (...states: CheckState[]) => checks.filter(({ state }) => states.includes(state)).length
  const failed = count('failed')
  const running = count('running', 'queued')
  const [newest] = runs
  const ci: CiSummary = {
    state: failed ? 'failure' : running ? 'pending' : checks.length ? 'success' : 'none',
    total: checks.length,
    passed: count('passed', 'skipped'),
    skipped: count('skipped'),
    failed,
    running,
    provider: checks.some(({ actions }) => actions)
      ? 'GitHub Actions'
      : (jobs[0]?.app ?? (statuses.length ? 'Commit statuses' : null)),
    runNumber: newest?.number ?? null,
    durationMs: newest ? spanMs(newest.startedAt, isOver(newest) ? newest.updatedAt : null) : null,
    ...(unread && { unread }),
  }
  // Also when a quick service is done before the first job begins.
  if (checks.length && !running && runs.some(run => !isOver(run))) {
    ci.ending = true
    if (ci.state === 'success') ci.state = 'pending'
  }
  if (ci.state === 'none' && read?.ok && (await areAwaited(repository, sha, runs))) ci.state = 'pending'
  else if (checks.length) withChecks.add(repository)
  return { checks, ci, runs }
}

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

function statusOf({ context, state: word, description, url }: github.CommitStatus): CheckEntry {
  const state = word === 'success' ? 'passed' : word === 'pending' ? 'running' : 'failed'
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

/** The workflow's file can't be read, so the run has no jobs that could fail. */
const isBroken = (run: github.WorkflowRunInfo, jobs: readonly github.CheckRun[]): boolean =>
  hasFailed(run) &&
  run.conclusion !== 'cancelled' &&
  !jobs.some(({ url }) => url?.includes(`/runs/${run.id}/`))

const brokenRun = ({ id, name, htmlUrl, path }: github.WorkflowRunInfo): CheckEntry => ({
  id: `workflow-${id}`,
  name,
  state: 'failed',
  durationMs: null,
  url: htmlUrl,
  excerpt: [{ kind: 'err', text: excerptLine(`GitHub couldn’t start the workflow ${path ?? name}.`) }],
  actions: false,
})

/** Null when a time is missing, or when they are the wrong way round. Without an end it lasts until now. */
function spanMs(from: string | null, to: string | null): number | null {
  const span = (to ? Date.parse(to) : Date.now()) - Date.parse(from ?? '')
  return span >= 0 ? span : null
}

const isOver = ({ status }: github.WorkflowRunInfo) => status === 'completed'

/** The run's failed jobs can be run again. */
export const hasFailed = (run: github.WorkflowRunInfo): boolean =>
  isOver(run) && ['failure', 'timed_out', 'cancelled', 'startup_failure'].includes(run.conclusion ?? '')

// ── Checks that are still to come ────────────────────────────────────────────────────────────────────────────────

/** GitHub begins them some seconds after a push. Later there won't be any: not every workflow is for pull requests. */
const BEGINNING_MS = 120_000

/** Repositories that have had checks. */
const withChecks = new Set<string>()

/** When a commit was first seen without checks. */
const firstSeen = new Map<string, number>()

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

type Stands = Pick<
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

export function problemsOf(report: Stands): string[] {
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

/** The checks' ids, not their names: one that is run again and fails again is something new. */
function signatureOf({ headSha, state, mergeable, conflicts, checks, review }: Stands): string {
  const apart = mergeable === 'conflicts' || mergeable === 'behind'
  return [
    headSha,
    state,
    apart ? `${mergeable}:${conflicts.map(({ path }) => path).join()}` : '',
    checks
      .filter(check => check.state === 'failed')
      .map(({ id }) => id)
      .join(),
    review.changesRequested,
  ].join('|')
}
