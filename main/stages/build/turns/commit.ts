// Commits what a turn has changed to the phase's branch and pushes it. The terminal, the log and the screen show that.

import { someOf } from '../../../../common/texts'
import type { TurnTracker } from '../../../agents'
import { commitPhase, findPhaseCommit, isKeyFile, type PhaseCommit, type Tree } from '../../../git'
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
  /** What is committed. Without it, everything that has changed. */
  paths?: string[]
  /** The task that the commit belongs to. */
  task?: { id: string; label: string }
  /** The last commit before the agent's turn: what the agent has committed itself since then counts as the turn's commit. */
  since?: string | null
}

/** Answers the commit. Null: there was nothing to commit. */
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
  const result = await commitPhase(target, { subject, body, run, task: task?.label }, { env, paths })
  if (!result.commit && since) {
    result.commit = await findPhaseCommit(target, { since }, { env })
  }

  if (!paths) await tellWhatStaysOut(tree, tracker)
  recordCommit(record, run, row, result, { task: task?.id, tracker })
  return result.commit
}

/** Says in the task's terminal which files of the folder no commit takes along, and why. */
async function tellWhatStaysOut(tree: Tree, tracker: TurnTracker): Promise<void> {
  const { shared, unsure } = await tree.uncommitted()
  const isKey = (path: string) => isKeyFile(tree.path, path)
  const envFiles = (await tree.changedFiles()).filter(path => /(?:^|\/)\.env/.test(path))
  const secretFiles = [...envFiles, ...unsure.filter(isKey)]
  if (secretFiles.length) {
    tracker.info(`  · ${secretFiles.join(', ')} may hold secrets and stays out of every commit`)
  }
  if (shared.length) {
    tracker.info(
      `  · ${someOf(shared)} had changes of yours before: say whether they belong to the phase when you approve it`,
    )
  }
  const inQuestion = unsure.filter(path => !isKey(path))
  if (inQuestion.length) {
    tracker.info(
      `  · ${someOf(inQuestion)} changed while a command ran, and may be yours: say whether that belongs to the phase when you approve it`,
    )
  }
}

/** Logs a commit, and notes when it couldn't be pushed. That is no reason to stop: the next push takes everything along. */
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
    const done = pushed === null ? 'committed on' : 'pushed to'
    if (!pushError) tracker?.info(`  ✓ ${sha.slice(0, 7)} ${done} ${row.branch}`)
    const stats = { sha, subject, at, additions, deletions, files: files.length, pushed }
    log(record, run, { type: 'commit', ...ofPhase(row), task, ...stats })
  } else if (!pushError && row.commits.some(({ pushed }) => pushed === false)) {
    log(record, run, { type: 'pushed', ...ofPhase(row) })
  }
}

/** Takes out of the report what it says of an older commit, until GitHub is asked again. */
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
