// Reads from GitHub how a phase's pull request stands, again and again while the phase waits for its approval.

import { plural } from '../../../../common/amounts'
import { messageOf } from '../../../core/result'
import { phaseConflicts } from '../../../git'
import { inWorkspace } from '../../../session'
import { isBusy } from '../../common/record'
import type { Stage06Memory } from '../phases/memory'
import { currentRow, phaseStatus, waitingOf } from '../phases/progress'
import type { ChecksSummary, PhaseRow } from '../phases/records'
import { onLoaded, shownCommit, store } from '../phases/store'
import { forgetGitError, noteGitError, phaseTarget, pullRequestOf } from './open'
import type { CiSummary, PullRequestReport } from './records'
import { buildReport } from './report'

const NOT_READ = 'Couldn’t read PR'

/** Reads the report into the phase's row. Null: there is no pull request. Throws when it can't be read. */
export async function refreshReport(record: Stage06Memory, row: PhaseRow): Promise<PullRequestReport | null> {
  if (!record.github || !(await pullRequestOf(record, row)) || !row.pr) return null
  const report = await buildReport({
    repository: record.github,
    number: row.pr.number,
    phase: row.api.number,
    conflicts: async () => (record.checkout && row.branch ? phaseConflicts(phaseTarget(record, row)) : null),
  })
  const { draft, state, ci, checkedAt, headSha } = report
  const hasNewCommit = headSha !== shownCommit(row)
  row.report = report
  row.checks = checksOf(ci, checkedAt)
  row.pr.draft = draft
  row.pr.state = state
  forgetGitError(record, 'read')
  // A colleague has pushed to the branch. Whoever approves the phase has to see what.
  if (hasNewCommit) await store.seeOwnCommits(record)
  return report
}

/** Reads the report. A failure is noted for the user, and stops nothing. */
export async function tryRefreshReport(record: Stage06Memory, row: PhaseRow): Promise<void> {
  await refreshReport(record, row).catch(error => {
    noteGitError(record, `${NOT_READ} #${row.pr?.number}: ${messageOf(error)}`, 'read')
  })
}

export const checksOf = (ci: CiSummary, checkedAt: string): ChecksSummary => ({
  state: ci.state,
  summary: summaryOf(ci),
  ...(ci.unread && { unread: true }),
  checkedAt,
})

/** "2 of 5 checks failed". With `ending`, no check is running any more, but GitHub hasn't ended the whole run yet. */
function summaryOf({ state, total, passed, skipped = 0, failed, unread, ending }: CiSummary): string {
  if (unread) return `Couldn’t read the checks: ${unread}`
  if (state === 'none') return 'No checks reported'
  if (!total) return 'The checks haven’t started yet'
  if (state === 'pending' && ending) return `${plural(total, 'check')} passed, CI is still running`
  if (state === 'pending') return `${passed} of ${total} checks passed, the rest still running`
  if (state === 'failure') return `${failed} of ${total} ${total === 1 ? 'check' : 'checks'} failed`
  if (skipped === total) {
    return total === 1 ? 'The only check was skipped' : `All ${total} checks were skipped`
  }
  if (skipped) return `${plural(total - skipped, 'check')} passed, ${skipped} skipped`
  return total === 1 ? 'The check passed' : `All ${total} checks passed`
}

// ── Watching ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** How often GitHub is asked while something is under way there. */
export const WATCH_BUSY_MS = 30_000

/** How often it is asked while all checks are done, but their run hasn't ended. */
const WATCH_ENDING_MS = 10_000

/** How often it is asked when nothing is expected to change soon. */
const WATCH_IDLE_MS = 120_000

const AFTER_LOAD_MS = 500

/**
 * Looks at the current phase's pull request after this time, and then again and again. A new call takes the place of the last.
 */
export function monitor(record: Stage06Memory, delayMs?: number): void {
  clearTimeout(record.monitor ?? undefined)
  record.monitor = null
  if (!isWatched(record)) return

  const look = async () => {
    const row = currentRow(record)
    // While work goes on, nobody looks: its end calls `monitor` again.
    if (!row || isBusy(record)) return
    await tryRefreshReport(record, row)
    // Another call has set a timer meanwhile, or the record isn't needed any more.
    if (record.monitor !== timer) return
    store.emit(record)
    monitor(record)
  }
  const timer = setTimeout(
    () => void inWorkspace(record.workspaceId, look),
    delayMs ?? watchIntervalOf(record),
  ).unref()
  record.monitor = timer
}

/** Whether there is a pull request that waits for its review. */
function isWatched(record: Stage06Memory): boolean {
  const row = currentRow(record)
  if (!record.github || !row?.pr || row.pr.state === 'merged') return false
  if (phaseStatus(record, row) !== 'review') return false
  // All tasks may be done while the user still has to look at one: the phase isn't up for its review before that.
  return row.finishedAt !== null || !waitingOf(record)
}

function watchIntervalOf(record: Stage06Memory): number {
  const report = currentRow(record)?.report
  if (report?.ci.ending) return WATCH_ENDING_MS
  const isSettled =
    report && report.ci.state !== 'pending' && !report.ci.unread && report.mergeable !== 'unknown'
  return isSettled ? WATCH_IDLE_MS : WATCH_BUSY_MS
}

onLoaded(record => monitor(record, AFTER_LOAD_MS))
