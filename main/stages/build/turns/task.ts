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

/** `asked` are messages that the agent goes on with, where it has stopped. */
export async function runTask(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  task: TaskRow,
  asked: readonly TaskMessage[] = [],
): Promise<TaskOutcome> {
  if (!asked.length && (await isCommitted(record, drive, row, task))) return 'done'
  const { number: phase } = row.api
  const { vaskId, sessionId, model, steps: before } = task
  const conversation = asked.length && sessionId ? { id: sessionId, model } : null
  const scene = {
    key: termKey(phase, vaskId),
    focus: { phase, task: vaskId },
    earlier: conversation ? await taskLines(record, phase, vaskId) : [],
    tell: tellSteps(record, task),
  }
  return withTerminal(record, drive, tree, scene, async tracker => {
    // The phase may have been planned before its plan brought one along.
    const paths = await ignoreBuilt(tree)
    const subject = 'chore: leave out what is installed and built'
    if (paths.length) await commitWork(record, drive, tree, row, tracker, { subject, body: '', paths })
    const head = await tree.head()
    const others = othersOf(record, row, task) ?? (await tree.changedFiles())
    const heard = new Map<string, TaskMessage>()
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
      replies: replyCollector(heard),
      heardMessages: new Set(),
      showSteps(committing) {
        const earlier = conversation && !tracker.steps.length ? before.filter(isOwnStep) : []
        const done = earlier.map(step =>
          committing === 'done' ? { ...step, status: 'done' as const } : step,
        )
        task.steps = done.length
          ? [...done, { ...COMMIT_STEP, status: committing }]
          : stepsOf(tracker, committing)
        store.emit(record)
      },
    }
    const started = Date.now()
    try {
      const work = await askForTask(turn, conversation, asked, heard)
      // A computer that has taken over the run must not find a commit of ours behind its own.
      await drive.check().catch(() => {})
      await ignoreMasses(tree, { say: line => tracker.info(line) })
      const own = new Set([...task.files, ...tracker.files])
      const untouched = others.filter(path => !own.has(path))
      const end = endingOf(work.answer, {
        stopped: isStopped(drive),
        untouched: await isUntouched(tree, head, untouched),
        said: work.text,
      })
      // Also of what isn't done yet: the agent may have committed it.
      const leak = leakReason(await leaksIn(tree, drive, head))
      if (leak && end.outcome === 'done') {
        end.outcome = 'blocked'
        end.reason = leak
      }
      const outside = await writtenOutside(tree, tracker, started)
      const result = { ...work, ...end, outside, durationMs: Date.now() - started }
      return end.outcome === 'done' ? await commitTask(turn, result) : stopTask(turn, result)
    } catch (error) {
      for (const message of turn.heardMessages) {
        if (message.status === 'sent') message.status = 'queued'
      }
      throw error
    }
  })
}

/** Whatever else an earlier attempt has left is the task's own. Null: this is the first. */
function othersOf({ events }: Stage06Memory, { api }: PhaseRow, { vaskId }: TaskRow): string[] | null {
  const first = events.find(
    event => event.type === 'task-start' && event.phaseId === api.id && event.task === vaskId,
  )
  return first?.type === 'task-start' ? (first.others ?? []) : null
}

const isOwnStep = ({ key }: StepChip) => key !== COMMIT_STEP.key

/** The application has ended right behind the task's commit. */
async function isCommitted(
  record: Stage06Memory,
  drive: Drive,
  row: PhaseRow,
  task: TaskRow,
): Promise<boolean> {
  if (!task.startedAt) return false
  const { run, env } = drive
  const target = phaseTarget(record, row)
  // An earlier phase on this branch may have had a task with the same id.
  const found = await findPhaseCommit(target, { task: taskLabel(task), after: task.startedAt }, { env })
  if (!found) return false
  if (!row.commits.some(({ sha }) => sha === found.sha)) {
    const pushError = await pushPhase(target, { env })
    const commit = { ...found, pushed: !pushError }
    recordCommit(record, run, row, { commit, pushError }, { task: task.vaskId })
  }
  logEnd(record, drive, row, task, { outcome: 'done', files: filesOfProduct(found.files), commit: found.sha })
  return true
}

/** Whenever they have changed. */
function tellSteps(record: Stage06Memory, task: TaskRow) {
  let told = JSON.stringify(task.steps)
  return ({ files }: TurnTracker) => {
    const now = JSON.stringify(task.steps)
    if (now === told) return
    told = now
    syncTask(record, task, { filesChanged: filesOfProduct(files) })
  }
}
