// One attempt at making a phase's pull request mergeable: the base branch is merged in, an agent resolves the conflicts and
// mends what the checks complain of, and the result is pushed. Where there is no pull request, others may have pushed to the
// phase's branch all the same.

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

const NAMED_FILES = 3
const LONGEST_SUBJECT = 100
const REPAIR = /^(?:fix|test|chore|refactor|build|ci)(?:\([^)]*\))?!?: /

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
  /** Under way. */
  fix: PrFixRow
  tracker: TurnTracker
  failing: readonly CheckEntry[]
  /** What is merged into the phase's branch: "main", "origin/phase-1-cart" */
  merging: string | null
}

/** Why it didn't work; null when it did, or when the user has stopped it. */
export async function fixPullRequest(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  report: Report,
): Promise<Failure | null> {
  const { run, env } = drive
  const target = phaseTarget(record, row)
  const before = row.fixes.at(-1)
  const stopped = before && before.status !== 'done' ? before.reason : null
  const head = await tree.head()
  const failing = report.checks.filter(({ state }) => state === 'failed')
  const isApart = report.conflicts.length || ['conflicts', 'behind'].includes(report.mergeable)
  drive.say(isApart ? `Merging ${report.base} into ${row.branch}…` : `Looking at ${row.branch}…`)
  // A task that stands still has left it: the merge's commit would take it along.
  if (phaseStatus(record, row) !== 'review') {
    const stash = await stashPhaseWork(target, `${phaseTitle(row)}, begun before a merge`, { env })
    if (stash) noteStash(record, 'what a task had begun', stash)
  }
  // What lies in the folder goes along, also where no agent is needed.
  const leak = leakReason(await leaksIn(tree, drive, head))
  if (leak) return newFailure('blocked', `${nameOfWork(row)} isn’t fixed yet: ${leak}`)
  const merge = await startBaseMerge(target, { env, withBase: Boolean(isApart) })
  const n = (before?.n ?? 0) + 1
  const conflicts = merge?.conflicts ?? []
  const names = failing.map(({ name }) => name)
  log(record, run, { type: 'fix-start', ...ofPhase(row), fix: n, conflicts, failing: names })
  const fix = row.fixes.at(-1)!
  const scene = { key: fixKey(row.api.number, n), focus: { phase: row.api.number, task: null, fix: n } }
  return withTerminal(record, drive, tree, scene, async tracker => {
    const attempt: Attempt = {
      record,
      drive,
      tree,
      row,
      report,
      fix,
      tracker,
      failing,
      merging: merge?.base ?? null,
    }
    let costUsd = 0
    const end = async (outcome: FixOutcome, reason: string | null, commit: string | null = null) => {
      const { tokens } = tracker
      tracker.tokens = 0
      log(record, run, { type: 'fix-end', ...ofPhase(row), fix: n, outcome, reason, costUsd, tokens, commit })
      if (outcome !== 'done') await giveUp(attempt)
      patchCost(record, run)
    }
    try {
      let proposed: string | null = null
      if (conflicts.length || failing.length) {
        const answer = await askForFix(attempt, stopped)
        costUsd = answer.costUsd
        await drive.check().catch(() => {})
        if (isStopped(drive)) {
          await end('stopped', 'Stopped before it finished.')
          return null
        }
        const { subject, question, ...said } = parseOutcome(answer.text)
        const blocked = said.blocked ?? question
        const leaks = await leaksIn(tree, drive, head, { merges: merge !== null })
        const reason = answer.ok
          ? (blocked ??
            (await stillInConflict(attempt)) ??
            leakReason(leaks) ??
            (subject ? null : 'It didn’t say whether the fix is finished.'))
          : answer.error
        if (reason) {
          const isBlocked = answer.ok && blocked !== null
          await end(isBlocked ? 'blocked' : 'failed', reason)
          const message = isBlocked
            ? `${AGENT_PRODUCT[answer.engine]} is blocked on ${nameOfWork(row)}: ${reason}`
            : `The fix didn’t work on ${nameOfWork(row)}: ${reason}`
          return newFailure(isBlocked ? 'blocked' : 'failed', message, answer.way)
        }
        proposed = subject
      }
      tracker.completeSteps()
      fix.steps = stepsOf(tracker, 'active')
      updateWorking(record, { activity: `Pushing the fix to ${nameOfWork(row)}…` })
      const made = await commitWork(record, drive, tree, row, tracker, {
        ...(merge ? mergeMessage(attempt, proposed) : fixMessage(attempt, proposed)),
        since: head,
      })
      if (proposed && !made) {
        const reason = 'The agent says that it’s done, and changed nothing.'
        await end('failed', reason)
        return newFailure('failed', `The fix didn’t work on ${nameOfWork(row)}: ${reason}`)
      }
      await end('done', null, made?.sha)
      outdateReport(row)
      updatePrBody(record, row)
      return null
    } catch (error) {
      if (fix.status === 'running') {
        const isEnded = isStopped(drive)
        await end(isEnded ? 'stopped' : 'failed', isEnded ? 'Stopped before it finished.' : messageOf(error))
      }
      throw error
    }
  })
}

/** What an attempt has left that the application's end has cut off: the next commit would take it along. */
export async function giveUpFix(
  record: Stage06Memory,
  drive: Pick<Drive, 'run' | 'env'>,
  row: PhaseRow,
): Promise<void> {
  const fix = row.fixes.at(-1)
  if (fix?.status !== 'running') return
  const stash = await keepApart(record, drive, row, fix)
  const reason = [
    'Interrupted before it finished.',
    stash && `What it had changed is in git stash: “${stash}”.`,
  ]
    .filter(Boolean)
    .join(' ')
  const spent = { costUsd: 0, tokens: 0, commit: null }
  log(record, drive.run, {
    type: 'fix-end',
    ...ofPhase(row),
    fix: fix.n,
    outcome: 'stopped',
    reason,
    ...spent,
  })
}

async function giveUp({ record, drive, row, fix, tracker }: Attempt): Promise<void> {
  const name = await keepApart(record, drive, row, fix).catch(() => null)
  if (name) tracker.info(`  · what was changed is in git stash: ${name}`)
}

/** The merge goes with it. */
const keepApart = (
  record: Stage06Memory,
  { env }: Pick<Drive, 'env'>,
  row: PhaseRow,
  { n }: PrFixRow,
): Promise<string | null> =>
  stashPhaseWork(phaseTarget(record, row), `${nameOfWork(row)} fix ${n} (not committed)`, { env })

async function stillInConflict({ record, row, fix }: Attempt): Promise<string | null> {
  const left = await unresolvedConflicts(phaseTarget(record, row), fix.conflicts)
  const more = left.length > NAMED_FILES ? '…' : ''
  return left.length ? `Conflicts are still in ${left.slice(0, NAMED_FILES).join(', ')}${more}.` : null
}

function askForFix(attempt: Attempt, stopped: string | null) {
  const { record, drive, tree, row, report, fix, tracker, failing, merging } = attempt
  const showSteps = () => {
    fix.steps = stepsOf(tracker, 'pending')
    store.emit(record)
  }
  showSteps()
  const known = new Map(report.conflicts.map(conflict => [conflict.path, conflict]))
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
        conflicts: fix.conflicts.map(path => known.get(path) ?? { path, reason: null, lockfile: false }),
        failing,
        attempt: fix.n,
        stopped,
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
  const own = `fix(stage-${pad2(record.stage.number)}): make ${nameOfWork(row)} pass ${names || 'CI'}`
  const subject = proposed && REPAIR.test(proposed) ? proposed : own
  return { subject: subject.slice(0, LONGEST_SUBJECT), body: names && `Failing checks: ${names}.` }
}
