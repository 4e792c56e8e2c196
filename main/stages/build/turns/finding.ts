// Mends what a later stage has found: one turn for each fix task, committed on the stage's own branch.

import { plural } from '../../../../common/amounts'
import { checkKeyOf } from '../../../../common/checks'
import { isSetup } from '../../../../common/finding-rules'
import type { TurnTracker } from '../../../agents'
import { stashPhaseWork, type Tree } from '../../../git'
import type { PhaseTask } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { type Found, findingsOfRun } from '../../common/findings'
import { pad2, targetOf } from '../../common/record'
import { oneLine } from '../../common/text'
import { isStopped } from '../../common/work'
import { commitFix, fixFinding, fixSince, notCommitted } from '../findings/fix'
import type { Stage06Memory } from '../phases/memory'
import type { FixOutcome } from '../phases/records'
import { returnSource } from '../phases/returns'
import { noteFixTask, patchCost } from '../phases/service'
import { log, updateWorking } from '../phases/store'
import { fixTaskKey } from '../phases/terminal'
import { documentsIn } from './documents'
import { inTerminal, withTerminal } from './frame'

const LONGEST_LABEL = 80

interface FindingIndex {
  /** Null when the run has no such finding. */
  get(findingId: string | null): Promise<Found | null>
}

/** The findings of a run. They are read once, when the first of them is needed. */
export function findingsOf(runId: string | null): FindingIndex {
  let reading: Promise<Map<string, Found>> | null = null
  return {
    async get(findingId) {
      reading ??= findingsOfRun(runId)
      if (!findingId) return null
      const findings = await reading
      return findings.get(findingId) ?? null
    },
  }
}

/** What every step of such a turn needs. */
interface FixTurn {
  record: Stage06Memory
  drive: Drive
  tree: Tree
  task: PhaseTask
  tracker: TurnTracker
  /** The task's name, shortened for the terminal. */
  label: string
}

/** How the turn has ended. */
interface FixEnd {
  outcome: FixOutcome
  reason: string | null
  commit: string | null
  costUsd: number
}

export async function fixTask(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  task: PhaseTask,
  findings: FindingIndex,
): Promise<FixOutcome> {
  const { id: taskId, findingId, name } = task
  const label = oneLine(name, LONGEST_LABEL)
  // When the application has ended right behind the commit, the fix is there already.
  const begunAt = firstStartOf(record, taskId)
  const earlierCommit = begunAt && (await fixSince(targetOf(record), taskId, begunAt, drive.env))

  // `focus` is for the terminals of a phase, and this turn belongs to none.
  const scene = { key: fixTaskKey(taskId), focus: null }
  return withTerminal(record, drive, tree, scene, async tracker => {
    updateWorking(record, { task: null, planning: false, fixing: true, activity: `Reading “${label}”…` })
    noteFixTask(record, taskId, { status: 'in_progress', reason: null })
    log(record, drive.run, { type: 'fix-task-start', taskId, findingId, name })

    const turn: FixTurn = { record, drive, tree, task, tracker, label }
    const end: FixEnd = earlierCommit
      ? { outcome: 'done', reason: null, commit: earlierCommit, costUsd: 0 }
      : await mendFinding(turn, findings)
    return endFix(turn, end)
  })
}

async function mendFinding(turn: FixTurn, findings: FindingIndex): Promise<FixEnd> {
  const { record, drive, tree, task, tracker, label } = turn
  const blockedBefore = (reason: string): FixEnd => {
    tracker.info(`✗ ${label} · ${reason}`)
    return { outcome: 'blocked', reason, commit: null, costUsd: 0 }
  }
  const found = await findings.get(task.findingId)
  if (!found) {
    return blockedBefore(`The finding couldn’t be read from stage ${pad2(returnSource(record))}’s run.`)
  }
  const { finding, check } = found
  if (isSetup(finding.rule)) {
    const hint = finding.fixHint ?? ''
    return blockedBefore(`This is about a computer’s setup, which no agent can change. ${hint}`.trim())
  }

  const { features } = await documentsIn(tree.path, record.project)
  const request = {
    project: record.project.name,
    check: checkKeyOf(check.name),
    tool: check.name,
    finding,
    featuresDoc: features,
    taskId: task.id,
  }
  const result = await fixFinding(drive, tree, request, (askOf, conversation) =>
    inTerminal(record, drive, tree, tracker, { label })(
      async agent => ({
        ...(await askOf(agent)),
        activity: ({ name: agentName }) => `${agentName} is reading “${label}”…`,
      }),
      conversation,
    ),
  )
  const { costUsd } = result

  // Another computer may have taken over the run. This check then ends the work here, and `isStopped` throws.
  await drive.check().catch(() => {})
  if (isStopped(drive) || result.outcome === 'stopped') {
    tracker.info('Stopped. Its partial changes stay in the checkout.')
    return { outcome: 'stopped', reason: 'Stopped before it finished.', commit: null, costUsd }
  }
  if (result.outcome !== 'commit') {
    const { outcome, reason } = result
    tracker.info(`✗ ${outcome === 'blocked' ? 'Blocked' : 'Failed'}: ${reason}`)
    return { outcome, reason, commit: null, costUsd }
  }

  const { subject, changed } = result
  updateWorking(record, { activity: `${label} · Committing the fix…` })
  const commit = await commitFix(drive, tree, targetOf(record), {
    finding,
    checkName: check.name,
    taskId: task.id,
    subject,
    changed,
  })
  if (!commit) {
    tracker.info('✗ The commit didn’t go through (see the branch note).')
    return { outcome: 'failed', reason: notCommitted(targetOf(record)), commit, costUsd }
  }
  tracker.info(`  ✓ ${commit.slice(0, 7)} · ${plural(changed.length, 'file')}`)
  noteFixTask(record, task.id, { filesChanged: changed })
  return { outcome: 'done', reason: null, commit, costUsd }
}

/** Tells the log and the service how it has ended, and puts away what can't be committed. */
async function endFix({ record, drive, task, tracker, label }: FixTurn, end: FixEnd): Promise<FixOutcome> {
  const { run, env } = drive
  const { id: taskId } = task
  const { outcome, reason, commit, costUsd } = end
  if (outcome === 'blocked' || outcome === 'failed') {
    // The next fix would take it along.
    const name = `“${label}” fix (not committed)`
    const stash = await stashPhaseWork(targetOf(record), name, { env }).catch(() => null)
    if (stash) tracker.info(`  · what was changed is in git stash: ${stash}`)
  }

  const status = outcome === 'stopped' ? 'pending' : outcome
  noteFixTask(record, taskId, { status, commitSha: commit, reason })
  const { tokens, model } = tracker
  // The log gets them below. The tracker goes on counting from zero.
  tracker.tokens = 0
  log(record, run, { type: 'fix-task-end', taskId, outcome, reason, commit, costUsd, tokens, model })
  patchCost(record, run)
  return outcome
}

/** When the task was begun for the first time since it last came to an end. Null: it wasn't. */
function firstStartOf({ events }: Stage06Memory, taskId: string): string | null {
  const eventsOfTask = events.filter(event => 'taskId' in event && event.taskId === taskId)
  const lastEnd = eventsOfTask.findLastIndex(({ type }) => type === 'fix-task-end')
  return eventsOfTask[lastEnd + 1]?.ts ?? null
}

/** Whether the task's last turn was cut off or stopped: what its agent had changed until then is still in the folder. */
export function wasCutOff({ events }: Stage06Memory, taskId: string): boolean {
  const last = events.findLast(event => 'taskId' in event && event.taskId === taskId)
  return last?.type === 'fix-task-start' || (last?.type === 'fix-task-end' && last.outcome === 'stopped')
}
