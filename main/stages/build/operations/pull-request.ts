// What the user can do about the pull request of the phase that waits for its approval. Deployments learn here which commit a
// merged phase has become.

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

/** How soon the checks are read again after they were started anew. */
const AFTER_RERUN_MS = 8000

/** Reads again how the pull request stands. When that doesn't work, the view tells why. */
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

/** Has GitHub run the failed checks again. */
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

/**
 * The report as it will be once GitHub has started the failed checks again: until then, it would still show them as failed.
 * Checks of other services stay as they are.
 */
function runningAgain(report: PullRequestReport): PullRequestReport {
  const isRerun = ({ state, actions }: CheckEntry) => state === 'failed' && actions
  const rerunCount = report.checks.filter(isRerun).length
  const failed = report.ci.failed - rerunCount
  const ci: PullRequestReport['ci'] = {
    ...report.ci,
    state: 'pending',
    failed,
    running: report.ci.running + rerunCount,
  }
  return {
    ...report,
    checks: report.checks.map(check =>
      isRerun(check) ? { ...check, state: 'queued', excerpt: null, durationMs: null } : check,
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
  /** The id that the pipeline service has given the phase. */
  id: string
  number: number
  name: string
  sha: string
}

/** The commit that a deployment of this phase takes. `phase` is its number. */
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
