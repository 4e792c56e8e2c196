// Commits what a turn has done on the phase's branch, and tells of it: in the terminal, in the log and on the screen.

import type { TurnTracker } from '../../../agents'
import { commitPhase, findPhaseCommit, type PhaseCommit, type Tree } from '../../../git'
import type { Run } from '../../../session/records'
import type { Drive } from '../../common/drive'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase, store } from '../phases/store'
import { forgetGitError, noteGitError, phaseTarget } from '../pull-request/open'
import { checksOf } from '../pull-request/refresh'

interface Commit {
  subject: string
  body: string
  /** Left out: everything. */
  paths?: string[]
  /** Whose work it is. */
  task?: { id: string; label: string }
  /** Where the branch stood before the agent's turn: what the agent has committed itself counts as the turn's. */
  since?: string | null
}

/** Null when there was nothing to commit. */
export async function commitWork(
  record: Stage06Memory,
  { run, env }: Drive,
  tree: Tree,
  row: PhaseRow,
  tracker: TurnTracker,
  { subject, body, paths, task, since }: Commit,
): Promise<PhaseCommit['commit']> {
  tracker.info(`● git commit — ${subject}`)
  store.emit(record)
  const target = phaseTarget(record, row)
  const made = await commitPhase(target, { subject, body, run, task: task?.label }, { env, paths })
  if (!made.commit && since) {
    const own = await findPhaseCommit(target, { since }, { env })
    made.commit = own && { ...own, pushed: !made.pushError }
  }
  const secrets = paths ? [] : (await tree.changedFiles()).filter(path => /(?:^|\/)\.env/.test(path))
  if (secrets.length) tracker.info(`  · ${secrets.join(', ')} may hold secrets and stays out of every commit`)
  recordCommit(record, run, row, made, { task: task?.id, tracker })
  return made.commit
}

/** A push that was refused is no reason to stop: the next one takes everything along. */
export function recordCommit(
  record: Stage06Memory,
  run: Run,
  row: PhaseRow,
  { commit, pushError }: PhaseCommit,
  { task = null, tracker }: { task?: string | null; tracker?: TurnTracker } = {},
): void {
  if (pushError) {
    noteGitError(record, `Couldn’t push ${row.branch ?? 'the phase branch'}: ${pushError}`, 'push')
    tracker?.info(`  ✗ push failed: ${pushError}`)
  } else {
    forgetGitError(record, 'push')
  }
  if (commit) {
    const { sha, subject, at, additions, deletions, files, pushed } = commit
    if (!pushError) tracker?.info(`  ✓ ${sha.slice(0, 7)} pushed to ${row.branch}`)
    const stats = { sha, subject, at, additions, deletions, files: files.length, pushed }
    log(record, run, { type: 'commit', ...ofPhase(row), task, ...stats })
  } else if (!pushError && row.commits.some(({ pushed }) => !pushed)) {
    log(record, run, { type: 'pushed', ...ofPhase(row) })
  }
}

/** Until it is read again: what it says is of a commit that isn't the newest any more. */
export function outdateReport(row: PhaseRow): void {
  const { report } = row
  if (!report) return
  const ci = { ...report.ci, state: 'pending', total: 0, passed: 0, failed: 0, running: 0 } as const
  const headSha = row.commits.findLast(({ pushed }) => pushed)?.sha ?? report.headSha
  report.headSha = headSha
  report.ci = ci
  report.checks = []
  report.problems = []
  report.canFix = false
  report.canRerun = false
  row.checks = checksOf(ci, report.checkedAt)
}
