// Builds one task: an agent works on the phase's branch, hears what the user writes meanwhile, and leaves something to
// commit, a question, or the reason why it can't go on.

import type { TurnTracker } from '../../../agents'
import { findPhaseCommit, pushPhase, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { isStopped } from '../../common/work'
import { endingOf } from '../agent/ending'
import { leakReason, leaksIn } from '../agent/leaks'
import { COMMIT_STEP } from '../phases/fold'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow, StepChip, TaskMessage, TaskOutcome, TaskRow } from '../phases/records'
import { syncTask } from '../phases/service'
import { store } from '../phases/store'
import { taskLines, termKey } from '../phases/terminal'
import { stepsOf } from '../phases/threads'
import { phaseTarget } from '../pull-request/open'
import { taskLabel } from '../tasks/ids'
import { commitWork, recordCommit } from './commit'
import { withTerminal } from './frame'
import { ignoreBuilt, ignoreMasses } from './ignored'
import { writtenOutside } from './outside'
import { replyCollector } from './reply'
import { askForTask } from './task-agent'
import { commitTask, filesOfProduct, isUntouched, logEnd, stopTask, type TaskTurn } from './task-end'

/** Runs the turn of a task. With `messages`, its agent goes on where it had stopped, since the user has written to it. */
export async function runTask(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  task: TaskRow,
  messages: readonly TaskMessage[] = [],
): Promise<TaskOutcome> {
  if (!messages.length && (await takeUpCommit(record, drive, row, task))) return 'done'

  const { number: phase } = row.api
  const { vaskId, sessionId, model, steps: earlierSteps } = task
  const conversation = messages.length && sessionId ? { id: sessionId, model } : null
  const scene = {
    key: termKey(phase, vaskId),
    focus: { phase, task: vaskId },
    earlier: conversation ? await taskLines(record, phase, vaskId) : [],
    tell: stepsTeller(record, task),
  }
  return withTerminal(record, drive, tree, scene, async tracker => {
    // The phase's plan usually comes with a .gitignore, but tasks may bring new tools, whose files it doesn't name.
    const paths = await ignoreBuilt(tree)
    const subject = 'chore: leave out what is installed and built'
    if (paths.length) await commitWork(record, drive, tree, row, tracker, { subject, body: '', paths })

    const head = await tree.head()
    const others = changedBefore(record, row, task) ?? (await tree.changedFiles())
    const liveMessages = new Map<string, TaskMessage>()
    const turn: TaskTurn = {
      record,
      drive,
      tree,
      row,
      task,
      tracker,
      head,
      others,
      label: taskLabel(task),
      replies: replyCollector(liveMessages),
      heardMessages: new Set(),
      showSteps(commitStatus) {
        // An agent that goes on with its work may list no steps anew: then those of its last turn stay.
        const keepsSteps = conversation && !tracker.steps.length
        const keptSteps = keepsSteps ? earlierSteps.filter(({ key }) => key !== COMMIT_STEP.key) : []
        task.steps = keptSteps.length ? withCommit(keptSteps, commitStatus) : stepsOf(tracker, commitStatus)
        store.emit(record)
      },
    }

    const startedAt = Date.now()
    try {
      const work = await askForTask(turn, conversation, messages, liveMessages)
      // A computer that has taken over the run must not find a commit of ours behind its own. If there is one, this check ends our
      // work, and `isStopped` below throws.
      await drive.check().catch(() => {})
      await ignoreMasses(tree, { say: line => tracker.info(line) })

      // A file that was changed before counts as the task's once the agent has written into it.
      const filesOfTask = new Set([...task.files, ...tracker.files])
      const othersFiles = others.filter(path => !filesOfTask.has(path))
      const end = endingOf(work.answer, {
        stopped: isStopped(drive),
        untouched: await isUntouched(tree, head, othersFiles),
        said: work.text,
      })
      // Searched also when the task isn't done: the agent may have committed by itself, and such a commit is undone then.
      const leak = leakReason(await leaksIn(tree, drive, head))
      if (leak && end.outcome === 'done') {
        end.outcome = 'blocked'
        end.reason = leak
      }

      const outside = await writtenOutside(tree, tracker, startedAt)
      const result = { ...work, ...end, outside, durationMs: Date.now() - startedAt }
      return end.outcome === 'done' ? await commitTask(turn, result) : stopTask(turn, result)
    } catch (error) {
      for (const message of turn.heardMessages) {
        if (message.status === 'sent') message.status = 'queued'
      }
      throw error
    }
  })
}

/**
 * The files that were changed before the task's first attempt. Whatever else is changed in the folder is the task's own work.
 * Null: there was no attempt yet.
 */
function changedBefore({ events }: Stage06Memory, { api }: PhaseRow, { vaskId }: TaskRow): string[] | null {
  const first = events.find(
    event => event.type === 'task-start' && event.phaseId === api.id && event.task === vaskId,
  )
  return first?.type === 'task-start' ? (first.others ?? []) : null
}

/** The agent's steps, and the commit behind them. Once that is done, all of them are. */
function withCommit(steps: readonly StepChip[], commitStatus: StepChip['status']): StepChip[] {
  const shownSteps = commitStatus === 'done' ? steps.map(step => ({ ...step, status: commitStatus })) : steps
  return [...shownSteps, { ...COMMIT_STEP, status: commitStatus }]
}

/**
 * Ends a task whose commit is there already, because the application has ended right behind it. Answers false when there is no
 * such commit.
 */
async function takeUpCommit(
  record: Stage06Memory,
  drive: Drive,
  row: PhaseRow,
  task: TaskRow,
): Promise<boolean> {
  if (!task.startedAt) return false
  const { run, env } = drive
  const target = phaseTarget(record, row)
  // An earlier phase on this branch may have had a task with the same id.
  const commit = await findPhaseCommit(target, { task: taskLabel(task), after: task.startedAt }, { env })
  if (!commit) return false

  if (!row.commits.some(({ sha }) => sha === commit.sha)) {
    const pushError = await pushPhase(target, { env })
    const pushed = commit.pushed === null ? null : !pushError
    const result = { commit: { ...commit, pushed }, pushError }
    recordCommit(record, run, row, result, { task: task.vaskId })
  }
  const files = filesOfProduct(commit.files)
  logEnd(record, drive, row, task, { outcome: 'done', files, commit: commit.sha })
  return true
}

/** A function that tells the service of the task's steps, if they have changed since its last call. */
function stepsTeller(record: Stage06Memory, task: TaskRow) {
  let lastSteps = JSON.stringify(task.steps)
  return ({ files }: TurnTracker) => {
    const steps = JSON.stringify(task.steps)
    if (steps === lastSteps) return
    lastSteps = steps
    syncTask(record, task, { filesChanged: filesOfProduct(files) })
  }
}
