// Reads how a phase's pull request stands into the record, and goes on doing so while the phase waits for its approval.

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

/** Null: there is no pull request. Throws when it can't be read. */
export async function refreshReport(record: Stage06Memory, row: PhaseRow): Promise<PullRequestReport | null> {
  if (!record.github || !(await pullRequestOf(record, row)) || !row.pr) return null
  const report = await buildReport({
    repository: record.github,
    number: row.pr.number,
    phase: row.api.number,
    conflicts: async () => (record.checkout && row.branch ? phaseConflicts(phaseTarget(record, row)) : null),
  })
  const { draft, state, ci, checkedAt, headSha } = report
  const isNew = headSha !== shownCommit(row)
  row.report = report
  row.checks = checksOf(ci, checkedAt)
  row.pr.draft = draft
  row.pr.state = state
  forgetGitError(record, 'read')
  // A colleague has pushed to the branch: whoever approves it is told what.
  if (isNew) await store.seeOwnCommits(record)
  return report
}

/** The same, where a failure is only shown. */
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

function summaryOf({ state, total, passed, skipped = 0, failed, unread, ending }: CiSummary): string {
  if (unread) return `Couldn’t read the checks: ${unread}`
  if (state === 'none') return 'No checks reported'
  if (!total) return 'The checks haven’t started yet'
  if (state === 'pending' && ending) return `${plural(total, 'check')} passed, CI is still running`
  if (state === 'pending') return `${passed} of ${total} checks passed, the rest still running`
  if (state === 'failure') return `${failed} of ${total} ${total === 1 ? 'check' : 'checks'} failed`
  if (skipped === total) return `${total === 1 ? 'The only check was' : `All ${total} checks were`} skipped`
  if (skipped) return `${plural(total - skipped, 'check')} passed, ${skipped} skipped`
  return `${total === 1 ? 'The check' : `All ${total} checks`} passed`
}

// ── Watching ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** While something is under way on GitHub. */
export const WATCH_BUSY_MS = 30_000
const WATCH_ENDING_MS = 10_000
const WATCH_IDLE_MS = 120_000
const AFTER_LOAD_MS = 500

/** Looks at the current phase's pull request after so long, and then again and again. There is one such plan at most. */
export function monitor(record: Stage06Memory, delayMs = watchIntervalOf(record)): void {
  clearTimeout(record.monitor ?? undefined)
  record.monitor = null
  if (!isWatched(record)) return
  const timer = setTimeout(() => void inWorkspace(record.workspaceId, look), delayMs).unref()
  record.monitor = timer
  async function look() {
    const row = currentRow(record)
    // Work plans the next look when it ends.
    if (!row || isBusy(record)) return
    await tryRefreshReport(record, row)
    // Somebody else has planned one meanwhile, or the record isn't needed any more.
    if (record.monitor !== timer) return
    store.emit(record)
    monitor(record)
  }
}

function isWatched(record: Stage06Memory): boolean {
  const row = currentRow(record)
  if (!record.github || !row?.pr || row.pr.state === 'merged' || phaseStatus(record, row) !== 'review') {
    return false
  }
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
