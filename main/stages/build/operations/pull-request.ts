// What the user can do about the pull request of the phase that waits for its approval; and which commit a merged phase
// became, for those who deploy it.

import { OS } from '../../../core/platform'
import { fail, ok, type Result } from '../../../core/result'
import { github } from '../../../git'
import { isBusy, newestRun } from '../../common/record'
import { exclusive, no, refusedNow } from '../../common/work'
import { fixDrive } from '../drives'
import type { Stage06Memory } from '../phases/memory'
import { currentRow, phaseStatus, phaseTitle } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase, settingsNow, store } from '../phases/store'
import { pullRequestOf } from '../pull-request/open'
import type { CheckEntry, PullRequestReport } from '../pull-request/records'
import { checksOf, monitor, tryRefreshReport } from '../pull-request/refresh'
import { hasFailed, problemsOf } from '../pull-request/report'
import type { StageAnswer } from './control'

const AFTER_RERUN_MS = 8000

/** Refuses nothing: what can't be read is told in the view. */
export const refreshChecks = (projectId: string): StageAnswer =>
  store.use(projectId, async record => {
    // The user may have just changed the settings that a merge needs.
    record.settings = settingsNow()
    const row = currentRow(record)
    if (row?.pr && !isBusy(record)) {
      await tryRefreshReport(record, row)
      if (!isBusy(record)) monitor(record)
    }
    store.emit(record)
    return store.reply(record)
  })

export const rerunChecks = (projectId: string): StageAnswer =>
  store.use(projectId, async record => {
    const row = currentRow(record)
    const { github: repository } = record
    const report = row?.report
    if (!row || !report || !repository) return no('This phase has no pull request to re-run.')
    const refused = refusedNow(record, 'The coding agent is working on this stage.')
    if (refused) return refused
    const answer = await exclusive(store, record, async () => {
      const failed = await failedRuns(repository, report.headSha)
      if (!failed.length) {
        return fail('nothing_to_rerun', 'There is no failed GitHub Actions run on the PR’s latest commit.')
      }
      for (const { id } of failed) {
        const rerun = await github.rerunFailedJobs(repository, id)
        if (!rerun.ok) return fail('rerun_failed', `Couldn’t re-run CI: ${rerun.error.message}`)
      }
      const run = newestRun(record)
      if (run) log(record, run, { type: 'rerun', runs: failed.length, ...ofPhase(row) })
      row.report = runningAgain(report)
      row.checks = checksOf(row.report.ci, row.report.checkedAt)
      return ok(null)
    })
    monitor(record, AFTER_RERUN_MS)
    return answer
  })

async function failedRuns(repository: string, sha: string): Promise<github.WorkflowRunInfo[]> {
  const runs = await github.workflowRuns(repository, sha)
  return runs.ok ? runs.data.filter(hasFailed) : []
}

/** Before GitHub says so itself. Other services’ checks stay as they are. */
function runningAgain(report: PullRequestReport): PullRequestReport {
  const isAgain = ({ state, actions }: CheckEntry) => state === 'failed' && actions
  const again = report.checks.filter(isAgain).length
  const failed = report.ci.failed - again
  const ci: PullRequestReport['ci'] = {
    ...report.ci,
    state: 'pending',
    failed,
    running: report.ci.running + again,
  }
  return {
    ...report,
    checks: report.checks.map(check =>
      isAgain(check) ? { ...check, state: 'queued', excerpt: null, durationMs: null } : check,
    ),
    ci,
    problems: problemsOf({ ...report, ci }),
    canRerun: false,
    canFix: failed > 0 || report.mergeable === 'conflicts' || report.mergeable === 'behind',
  }
}

export const fixPullRequest = (projectId: string): StageAnswer =>
  store.change(projectId, record => {
    const row = currentRow(record)
    if (!row?.pr || phaseStatus(record, row) !== 'review') {
      return no('There is no finished phase with a pull request to fix.')
    }
    if (!record.checkout || !row.branch) {
      return no(`${OS.ThisDevice} has no checkout of the project to fix the pull request in.`)
    }
    if (row.report?.canFix === false) {
      return no('The pull request has nothing to fix: no conflicts, no failing checks.')
    }
    return fixDrive(record, row)
  })

interface PhaseDeployTarget {
  /** The pipeline service's. */
  id: string
  number: number
  name: string
  sha: string
}

export const deployTarget = (projectId: string, phase: number): Promise<Result<PhaseDeployTarget>> =>
  store.use(projectId, async record => {
    const row = record.phases.find(({ api }) => api.number === Number(phase))
    if (!row) return fail('not_found', 'There’s no such phase.')
    const { id, number, name, status } = row.api
    if (status !== 'merged') return no(`${phaseTitle(row)} isn’t merged yet: approve it first.`)
    const sha = row.mergeSha ?? (await mergeCommitOf(record, row)) ?? row.commits.at(-1)?.sha
    if (!sha) return fail('not_found', `Plovin doesn’t know ${phaseTitle(row)}’s merge commit.`)
    return ok({ id, number, name, sha })
  })

/** The merge commit of a pull request that was merged on GitHub itself. */
async function mergeCommitOf(record: Stage06Memory, row: PhaseRow): Promise<string | null> {
  const { github: repository } = record
  const pr = await pullRequestOf(record, row).catch(() => null)
  const pull = repository && pr ? await github.getPullRequest(repository, pr.number) : null
  return pull?.ok ? pull.data.mergeCommitSha : null
}
