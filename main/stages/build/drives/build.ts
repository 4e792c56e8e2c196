// Builds the current phase, from its plan to its review, and stops wherever a person has to act. The user's messages are
// answered between two tasks, or in a piece of work of their own when nothing is being built.

import { haltOf } from '../../../../common/whose-turn'
import { mayPass } from '../../../core/may-pass'
import { ok, type Result } from '../../../core/result'
import { ApartError } from '../../../git'
import { ownMemberId, path, updatePhase } from '../../../session'
import type { Drive } from '../../common/drive'
import { whoCanHere } from '../../common/ready'
import { elsewhereOf, isBusy, newestRun } from '../../common/record'
import { isStopped } from '../../common/work'
import { ensurePhases } from '../phases/ensure'
import type { Stage06Memory } from '../phases/memory'
import {
  closed,
  currentRow,
  nextTask,
  phaseStatus,
  phaseTitle,
  stagePhase,
  stuckTask,
  waitingOf,
} from '../phases/progress'
import type { PhaseRow, Stage06View } from '../phases/records'
import { ensureApiTasks } from '../phases/service'
import { log, settingsNow, store, updateWorking } from '../phases/store'
import { nextTalk, queued, tasksToHear } from '../phases/threads'
import { ensurePullRequest, noteGitError } from '../pull-request/open'
import { monitor } from '../pull-request/refresh'
import { type Handled, handleInbox } from '../turns/inbox'
import { onPhaseBranch } from '../turns/place'
import { planPhase } from '../turns/plan'
import { runTask } from '../turns/task'
import { begin } from './begin'
import { finishPhase } from './review'

/** How soon after some work the pull request is looked at. */
const LOOK_AFTER_MS = 2000

/** Begins to build, or goes on with it. */
export function drive(record: Stage06Memory): Result<Stage06View> {
  record.recovery = null
  record.isInConflict = false
  return begin(record, {
    working: { activity: 'Starting…', phase: currentRow(record)?.api.number ?? null },
    async run(drive) {
      record.settings = settingsNow()
      if (record.waiting?.reason === 'review') log(record, drive.run, { type: 'checkpoint-end' })
      await ensurePhases(record, drive)
      try {
        let goesOn = true
        while (goesOn && !isStopped(drive)) goesOn = await buildNext(record, drive)
      } catch (error) {
        // What others have pushed conflicts with the work here. An agent can mend that, if there is a phase.
        if (!(error instanceof ApartError) || !currentRow(record)) throw error
        record.isInConflict = true
        throw new Error(error.what)
      }
    },
    failed(error) {
      const row = currentRow(record)
      const fixable = record.isInConflict ? row : null
      record.error = error
      record.recovery = fixable ? { kind: 'fix', phase: fixable.api.number } : { kind: 'retry' }
    },
    ended(stopped) {
      monitor(record, LOOK_AFTER_MS)
      if (!stopped) afterWork(record)
    },
  })
}

/**
 * Takes the next step: plans the phase, answers messages, or builds one task. False when the work can't go on without a person.
 */
async function buildNext(record: Stage06Memory, drive: Drive): Promise<boolean> {
  const row = currentRow(record)
  if (!row) return false
  if (phaseStatus(record, row) === 'review') return prepareReview(record, drive, row)

  const { number: phase } = row.api
  updateWorking(record, { phase })
  await markInProgress(record, row)
  if (!row.planned) {
    return !record.pausing && onPhaseBranch(record, drive, row, tree => planPhase(record, drive, tree, row))
  }

  await ensureApiTasks(record, row)
  await ensurePullRequest(record, drive.run, row)
  // The inbox has the user's messages that no agent has had yet.
  const { ran } = await handleInbox(record, drive)
  if (waitingOf(record) || isStopped(drive)) return false
  if (ran) return true

  // What a stuck task has left in the folder would be committed with the next one.
  if (stuckTask(row)) return false
  const task = nextTask(record, row)
  if (!task) return row.tasks.every(({ status }) => closed(status))
  if (task.question !== null) {
    record.waiting = { phase, task: task.vaskId, reason: 'question' }
    return false
  }
  if (record.pausing) return false

  const outcome = await onPhaseBranch(record, drive, row, tree => runTask(record, drive, tree, row, task))
  return outcome === 'done' && !waitingOf(record)
}

/**
 * Gets a phase ready whose tasks are all closed. Only people merge it, so the work ends here, unless a message has reopened a
 * task.
 */
async function prepareReview(record: Stage06Memory, drive: Drive, row: PhaseRow): Promise<boolean> {
  await handleInbox(record, drive)
  if (waitingOf(record) || isStopped(drive)) return false
  if (phaseStatus(record, row) !== 'review') return true
  if (!row.finishedAt) await finishPhase(record, drive, row)
  return false
}

async function markInProgress(record: Stage06Memory, row: PhaseRow): Promise<void> {
  const { id, status } = row.api
  if (status !== 'pending') return
  const change = { status: 'in_progress' } as const
  const marked = await updatePhase(id, change)
  Object.assign(row.api, change)
  if (marked.ok) return
  if (mayPass(marked.error)) store.post(record, { method: 'PATCH', path: path`/phases/${id}`, body: change })
  // Shown beside the work, which goes on.
  noteGitError(record, `The Pipeline API didn’t mark ${phaseTitle(row)} in progress: ${marked.error.message}`)
}

// ── The user's messages ──────────────────────────────────────────────────────────────────────────────────────────

/** Hands the waiting messages to the agents. When one of them has brought a stuck task to its end, the build goes on. */
export function talkDrive(record: Stage06Memory): Result<Stage06View> {
  const next = nextTalk(record)
  const { error } = record
  let handled: Handled = { ran: false, finished: false }
  return begin(record, {
    working: {
      activity: 'Handing your message to the agent…',
      phase: next?.row.api.number ?? null,
      task: next?.task.vaskId ?? null,
      talking: true,
    },
    async run(drive) {
      // The beginning of work clears the error. What had failed before isn't mended by a message, so it is still shown.
      record.error = error
      handled = await handleInbox(record, drive)
    },
    failed({ message }) {
      noteGitError(record, `Couldn’t hand your message to the agent: ${message}`)
    },
    ended(stopped) {
      monitor(record, LOOK_AFTER_MS)
      if (stopped) return
      const isOpen = ['building', 'review'].includes(stagePhase(record))
      if (handled.finished && isOpen && !waitingOf(record) && !record.error) drive(record)
      else if (handled.ran) afterWork(record)
    },
  })
}

/**
 * Ids of messages for which an answer was begun here by itself, or by an approval. Each tries it once: what has failed
 * may be mended by the time of the approval, and when it fails once more, the next approval comes through without it.
 */
const answersBegun = { byItself: new Set<string>(), byApproval: new Set<string>() }

/**
 * Begins to answer messages that were written while no computer could hand them to an agent. Usually that is left to the
 * computer of their author; `fromAnybody` is for an approval, which must not pass over any. Messages from before the user
 * stopped the work stay where they are. Tells whether it has begun.
 */
export async function answerWaitingMessages(
  record: Stage06Memory,
  { fromAnybody = false } = {},
): Promise<boolean> {
  if (!nextTalk(record) || haltOf(newestRun(record)) === 'stopped') return false
  const ownId = await ownMemberId()
  const stoppedAt = record.events.findLast(({ type }) => type === 'stop')?.ts ?? ''
  const begunBefore = fromAnybody ? answersBegun.byApproval : answersBegun.byItself
  const messages = tasksToHear(record)
    .flatMap(queued)
    .filter(({ id, by, at }) => (fromAnybody || by === ownId) && at > stoppedAt && !begunBefore.has(id))
  const canAnswer = messages.length > 0 && (await whoCanHere(record.stage)).ok
  if (!canAnswer || isBusy(record) || elsewhereOf(record)) return false

  for (const { id } of messages) begunBefore.add(id)
  talkDrive(record)
  return true
}

/** Answers the messages that came too late for the work that has just ended. */
export function afterWork(record: Stage06Memory): void {
  void store.change(record.project.id, current => (nextTalk(current) ? talkDrive(current) : ok(null)))
}
