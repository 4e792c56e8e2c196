// One attempt at making a phase's pull request mergeable: the base branch is merged in, an agent resolves the conflicts and
// mends what the checks complain of, and the result is pushed. A phase without a pull request is merged with what others have
// pushed to its branch.

import { AGENT_PRODUCT, type TurnTracker } from '../../../agents'
import { type Failure, messageOf, newFailure } from '../../../core/result'
import {
  type PhaseConflict,
  startBaseMerge,
  stashPhaseWork,
  type Tree,
  unresolvedConflicts,
} from '../../../git'
import type { Drive } from '../../common/drive'
import { pad2 } from '../../common/record'
import type { Answer } from '../../common/turn'
import { isStopped } from '../../common/work'
import { leakReason, leaksIn } from '../agent/leaks'
import { type AgentOutcome, parseOutcome } from '../agent/outcome'
import { PULL_REQUEST_PROTOCOL, pullRequestPrompt } from '../agent/pull-request-prompt'
import { TASK_TURN } from '../agent/tools'
import type { Stage06Memory } from '../phases/memory'
import { phaseStatus, phaseTitle } from '../phases/progress'
import type { FixOutcome, PhaseRow, PrFixRow } from '../phases/records'
import { patchCost } from '../phases/service'
import { log, ofPhase, store, updateWorking } from '../phases/store'
import { fixKey } from '../phases/terminal'
import { stepsOf } from '../phases/threads'
import { phaseTarget, updatePrBody } from '../pull-request/open'
import type { CheckEntry, PullRequestReport } from '../pull-request/records'
import { commitWork, outdateReport } from './commit'
import { askToTheEnd, noteStash, withTerminal } from './frame'

/** How many files with conflicts are named. */
const MOST_NAMED = 3
const LONGEST_SUBJECT = 100

/** Subjects that suit a repair: "fix(cart): round the sum" */
const REPAIR_SUBJECT = /^(?:fix|test|chore|refactor|build|ci)(?:\([^)]*\))?!?: /

/** What this needs of the pull request's report. Without a pull request, there is a nearly empty one. */
type Report = Readonly<
  Pick<PullRequestReport, 'base' | 'url' | 'mergeable'> & {
    conflicts: readonly PhaseConflict[]
    checks: readonly CheckEntry[]
  }
>

/** "PR #4", "the branch phase-1-cart" */
export const nameOfWork = ({ pr, branch }: PhaseRow): string =>
  pr ? `PR #${pr.number}` : `the branch ${branch}`

interface Attempt {
  record: Stage06Memory
  drive: Drive
  tree: Tree
  row: PhaseRow
  report: Report
  /** The attempt as the phase's row has it. */
  fix: PrFixRow
  tracker: TurnTracker
  /** The checks that have failed. */
  failing: readonly CheckEntry[]
  /** What is merged into the phase's branch: "main", "origin/phase-1-cart". Null: nothing is. */
  merging: string | null
  /** The last commit before the attempt. */
  head: string | null
  /** What the agent has cost so far. */
  costUsd: number
}

/** Answers why it didn't work. Null: it did, or the user has stopped it. */
export async function fixPullRequest(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  report: Report,
): Promise<Failure | null> {
  const { run, env } = drive
  const target = phaseTarget(record, row)
  const lastFix = row.fixes.at(-1)
  const lastStop = lastFix && lastFix.status !== 'done' ? lastFix.reason : null
  const head = await tree.head()
  const failing = report.checks.filter(({ state }) => state === 'failed')
  const needsBase = report.conflicts.length > 0 || ['conflicts', 'behind'].includes(report.mergeable)
  drive.say(needsBase ? `Merging ${report.base} into ${row.branch}…` : `Looking at ${row.branch}…`)

  // A task that stands still may have left something in the folder, which the merge's commit would take along.
  if (phaseStatus(record, row) !== 'review') {
    const stash = await stashPhaseWork(target, `${phaseTitle(row)}, begun before a merge`, { env })
    if (stash) noteStash(record, 'what a task had begun', stash)
  }

  // What else lies in the folder is committed with the merge, also where no agent is needed.
  const leak = leakReason(await leaksIn(tree, drive, head))
  if (leak) return newFailure('blocked', `${nameOfWork(row)} isn’t fixed yet: ${leak}`)

  const merge = await startBaseMerge(target, { env, withBase: needsBase })
  const number = (lastFix?.n ?? 0) + 1
  log(record, run, {
    type: 'fix-start',
    ...ofPhase(row),
    fix: number,
    conflicts: merge?.conflicts ?? [],
    failing: failing.map(({ name }) => name),
  })
  // The event has just added the attempt to the phase's row.
  const fix = row.fixes.at(-1)!

  const { number: phase } = row.api
  const scene = { key: fixKey(phase, number), focus: { phase, task: null, fix: number } }
  return withTerminal(record, drive, tree, scene, async tracker => {
    const merging = merge?.base ?? null
    const attempt: Attempt = {
      record,
      drive,
      tree,
      row,
      report,
      fix,
      tracker,
      failing,
      merging,
      head,
      costUsd: 0,
    }

    try {
      return await carryOut(attempt, lastStop)
    } catch (error) {
      if (fix.status === 'running') {
        const wasStopped = isStopped(drive)
        const reason = wasStopped ? STOPPED : messageOf(error)
        await endAttempt(attempt, wasStopped ? 'stopped' : 'failed', reason)
      }
      throw error
    }
  })
}

const STOPPED = 'Stopped before it finished.'

/** Has an agent mend what is broken, then commits and pushes. `lastStop`: why the attempt before this one has stopped. */
async function carryOut(attempt: Attempt, lastStop: string | null): Promise<Failure | null> {
  const { record, drive, tree, row, fix, tracker, failing, merging, head } = attempt
  let proposedSubject: string | null = null
  if (fix.conflicts.length || failing.length) {
    const answer = await askForFix(attempt, lastStop)
    attempt.costUsd = answer.costUsd
    // Asks whether the run was canceled or taken over meanwhile, which `isStopped` then knows.
    await drive.check().catch(() => {})
    if (isStopped(drive)) {
      await endAttempt(attempt, 'stopped', STOPPED)
      return null
    }

    const { subject, blocked, question } = parseOutcome(answer.text)
    const reason = await whyUnfinished(attempt, answer)
    if (reason) {
      const isBlocked = answer.ok && (blocked ?? question) !== null
      const outcome = isBlocked ? 'blocked' : 'failed'
      await endAttempt(attempt, outcome, reason)
      const message = isBlocked
        ? `${AGENT_PRODUCT[answer.engine]} is blocked on ${nameOfWork(row)}: ${reason}`
        : `The fix didn’t work on ${nameOfWork(row)}: ${reason}`
      return newFailure(outcome, message, answer.way)
    }
    proposedSubject = subject
  }

  tracker.completeSteps()
  fix.steps = stepsOf(tracker, 'active')
  updateWorking(record, { activity: `Pushing the fix to ${nameOfWork(row)}…` })
  const message =
    merging === null ? fixMessage(attempt, proposedSubject) : mergeMessage(attempt, proposedSubject)
  const commit = await commitWork(record, drive, tree, row, tracker, { ...message, since: head })
  if (proposedSubject && !commit) {
    const reason = 'The agent says that it’s done, and changed nothing.'
    await endAttempt(attempt, 'failed', reason)
    return newFailure('failed', `The fix didn’t work on ${nameOfWork(row)}: ${reason}`)
  }
  await endAttempt(attempt, 'done', null, commit?.sha)
  outdateReport(row)
  updatePrBody(record, row)
  return null
}

/** Why the agent's work can't be committed. Null: it can. */
async function whyUnfinished(attempt: Attempt, answer: Answer): Promise<string | null> {
  const { drive, tree, head, merging } = attempt
  // Also after a failed turn: the search undoes commits of the agent's own that have a secret in them.
  const leaks = await leaksIn(tree, drive, head, { merges: merging !== null })
  if (!answer.ok) return answer.error
  const { subject, blocked, question } = parseOutcome(answer.text)
  return (
    blocked ??
    question ??
    (await stillInConflict(attempt)) ??
    leakReason(leaks) ??
    (subject ? null : 'It didn’t say whether the fix is finished.')
  )
}

async function endAttempt(
  attempt: Attempt,
  outcome: FixOutcome,
  reason: string | null,
  commit: string | null = null,
): Promise<void> {
  const { record, drive, row, fix, tracker, costUsd } = attempt
  const { tokens } = tracker
  // The log gets them below. The tracker goes on counting from zero.
  tracker.tokens = 0
  log(record, drive.run, {
    type: 'fix-end',
    ...ofPhase(row),
    fix: fix.n,
    outcome,
    reason,
    costUsd,
    tokens,
    commit,
  })
  if (outcome !== 'done') {
    const stash = await stashFix(record, drive, row, fix).catch(() => null)
    if (stash) tracker.info(`  · what was changed is in git stash: ${stash}`)
  }
  patchCost(record, drive.run)
}

/**
 * Ends an attempt that was cut off with the application. What it has left in the folder is put into git's stash: the next
 * commit would take it along.
 */
export async function giveUpFix(
  record: Stage06Memory,
  drive: Pick<Drive, 'run' | 'env'>,
  row: PhaseRow,
): Promise<void> {
  const fix = row.fixes.at(-1)
  if (fix?.status !== 'running') return
  const stash = await stashFix(record, drive, row, fix)
  const whereChangesAre = stash ? ` What it had changed is in git stash: “${stash}”.` : ''
  log(record, drive.run, {
    type: 'fix-end',
    ...ofPhase(row),
    fix: fix.n,
    outcome: 'stopped',
    reason: `Interrupted before it finished.${whereChangesAre}`,
    costUsd: 0,
    tokens: 0,
    commit: null,
  })
}

/**
 * Puts all that the attempt has changed into git's stash, which also ends a merge that is under way. Answers the stash's name.
 */
const stashFix = (
  record: Stage06Memory,
  { env }: Pick<Drive, 'env'>,
  row: PhaseRow,
  { n }: PrFixRow,
): Promise<string | null> =>
  stashPhaseWork(phaseTarget(record, row), `${nameOfWork(row)} fix ${n} (not committed)`, { env })

async function stillInConflict({ record, row, fix }: Attempt): Promise<string | null> {
  const paths = await unresolvedConflicts(phaseTarget(record, row), fix.conflicts)
  if (!paths.length) return null
  const more = paths.length > MOST_NAMED ? '…' : ''
  return `Conflicts are still in ${paths.slice(0, MOST_NAMED).join(', ')}${more}.`
}

function askForFix(attempt: Attempt, lastStop: string | null): Promise<Answer> {
  const { record, drive, tree, row, report, fix, tracker, failing, merging } = attempt
  const showSteps = () => {
    fix.steps = stepsOf(tracker, 'pending')
    store.emit(record)
  }
  showSteps()

  const conflictAt = new Map(report.conflicts.map(conflict => [conflict.path, conflict]))
  const conflicts = fix.conflicts.map(path => conflictAt.get(path) ?? { path, reason: null, lockfile: false })
  const label = nameOfWork(row)
  return askToTheEnd(
    record,
    drive,
    tree,
    tracker,
    () => ({
      ...TASK_TURN,
      purpose: 'pr-fix',
      integrations: 'fix',
      prompt: pullRequestPrompt({
        project: record.project.name,
        phase: row.api,
        pullRequest: row.pr && { number: row.pr.number, url: report.url },
        base: report.base,
        merging: merging ?? report.base,
        conflicts,
        failing,
        attempt: fix.n,
        stopped: lastStop,
      }),
      appendSystemPrompt: PULL_REQUEST_PROTOCOL,
      activity: ({ name }) => `${name} is fixing ${label}…`,
    }),
    { label, onSteps: showSteps },
  )
}

const mergeMessage = ({ row, report, fix, merging }: Attempt, proposed: AgentOutcome['subject']) => ({
  subject: `Merge ${merging ?? report.base} into ${row.branch}`,
  body: [
    fix.conflicts.length && `Conflicts resolved: ${fix.conflicts.join(', ')}.`,
    fix.failing.length && `Fixed failing checks: ${fix.failing.join(', ')}.`,
    proposed,
  ]
    .filter(Boolean)
    .join('\n\n'),
})

function fixMessage({ record, row, fix }: Attempt, proposed: AgentOutcome['subject']) {
  const names = fix.failing.join(', ')
  const fallback = `fix(stage-${pad2(record.stage.number)}): make ${nameOfWork(row)} pass ${names || 'CI'}`
  const subject = proposed && REPAIR_SUBJECT.test(proposed) ? proposed : fallback
  return { subject: subject.slice(0, LONGEST_SUBJECT), body: names && `Failing checks: ${names}.` }
}
