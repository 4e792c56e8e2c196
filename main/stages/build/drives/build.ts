// Builds the current phase, from its plan to its review, and stops wherever a person has to act. What the user writes is
// answered in between, or by a drive of its own when nothing is being built.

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
import type { PhaseRow, Recovery, Stage06View } from '../phases/records'
import { ensureApiTasks } from '../phases/service'
import { log, settingsNow, store, workOn } from '../phases/store'
import { nextTalk, queued, tasksToHear } from '../phases/threads'
import { ensurePullRequest, noteGitError } from '../pull-request/open'
import { monitor } from '../pull-request/refresh'
import { type Handled, handleInbox } from '../turns/inbox'
import { inPhase } from '../turns/place'
import { planPhase } from '../turns/plan'
import { runTask } from '../turns/task'
import { begin } from './begin'
import { finishPhase } from './review'

const LOOK_AFTER_MS = 2000

export function drive(r: Stage06Memory): Result<Stage06View> {
  r.recovery = null
  r.isApart = false
  return begin(r, {
    working: { activity: 'Starting…', phase: currentRow(r)?.api.number ?? null },
    async run(drive) {
      r.settings = settingsNow()
      if (r.waiting?.reason === 'review') log(r, drive.run, { type: 'checkpoint-end' })
      await ensurePhases(r, drive)
      try {
        while (!isStopped(drive) && (await step(r, drive)));
      } catch (error) {
        if (!(error instanceof ApartError) || !currentRow(r)) throw error
        r.isApart = true
        throw new Error(error.what)
      }
    },
    failed(error) {
      const row = currentRow(r)
      const recovery: Recovery = r.isApart && row ? { kind: 'fix', phase: row.api.number } : { kind: 'retry' }
      r.error = error
      r.recovery = recovery
    },
    ended(stopped) {
      monitor(r, LOOK_AFTER_MS)
      if (!stopped) afterWork(r)
    },
  })
}

/** False: there is nothing to do without a person. */
async function step(r: Stage06Memory, drive: Drive): Promise<boolean> {
  const row = currentRow(r)
  if (!row) return false
  if (phaseStatus(r, row) === 'review') return review(r, drive, row)
  const { number: phase } = row.api
  workOn(r, { phase })
  await markInProgress(r, row)
  if (!row.planned) return !r.pausing && inPhase(r, drive, row, tree => planPhase(r, drive, tree, row))
  await ensureApiTasks(r, row)
  await ensurePullRequest(r, drive.run, row)
  const { ran } = await handleInbox(r, drive)
  if (waitingOf(r) || isStopped(drive)) return false
  if (ran) return true

  // What it has left in the folder would go along with another one.
  if (stuckTask(row)) return false
  const task = nextTask(r, row)
  if (!task) return row.tasks.every(({ status }) => closed(status))
  if (task.question !== null) {
    r.waiting = { phase, task: task.vaskId, reason: 'question' }
    return false
  }
  if (r.pausing) return false
  const outcome = await inPhase(r, drive, row, tree => runTask(r, drive, tree, row, task))
  return outcome === 'done' && !waitingOf(r)
}

/** A phase is merged by people alone. */
async function review(r: Stage06Memory, drive: Drive, row: PhaseRow): Promise<boolean> {
  await handleInbox(r, drive)
  if (waitingOf(r) || isStopped(drive)) return false
  if (phaseStatus(r, row) !== 'review') return true
  if (!row.finishedAt) await finishPhase(r, drive, row)
  return false
}

async function markInProgress(r: Stage06Memory, row: PhaseRow): Promise<void> {
  const { id, status } = row.api
  if (status !== 'pending') return
  const change = { status: 'in_progress' } as const
  const marked = await updatePhase(id, change)
  Object.assign(row.api, change)
  if (marked.ok) return
  if (mayPass(marked.error)) store.post(r, { method: 'PATCH', path: path`/phases/${id}`, body: change })
  noteGitError(r, `The Pipeline API didn’t mark ${phaseTitle(row)} in progress: ${marked.error.message}`)
}

// ── The user's messages ──────────────────────────────────────────────────────────────────────────────────────────

/** Goes on building when the user has helped a task on that had stopped. */
export function talkDrive(r: Stage06Memory): Result<Stage06View> {
  const next = nextTalk(r)
  const { error } = r
  let handled: Handled = { ran: false, finished: false }
  return begin(r, {
    working: {
      activity: 'Handing your message to the agent…',
      phase: next?.row.api.number ?? null,
      task: next?.task.vaskId ?? null,
      talking: true,
    },
    async run(drive) {
      // Whatever else has failed is still to be mended.
      r.error = error
      handled = await handleInbox(r, drive)
    },
    failed({ message }) {
      noteGitError(r, `Couldn’t hand your message to the agent: ${message}`)
    },
    ended(stopped) {
      monitor(r, LOOK_AFTER_MS)
      if (stopped) return
      const isOpen = ['building', 'review'].includes(stagePhase(r))
      if (handled.finished && isOpen && !waitingOf(r) && !r.error) drive(r)
      else if (handled.ran) afterWork(r)
    },
  })
}

const takenUp = new Set<string>()

/**
 * Messages that nobody was there to hand on: once, and where their author looks, or `before` somebody approves the phase without them.
 * What the user has stopped stays so. Gives whether there were any.
 */
export async function takeUpTalk(r: Stage06Memory, before?: 'approval'): Promise<boolean> {
  if (!nextTalk(r) || haltOf(newestRun(r)) === 'stopped') return false
  const me = await ownMemberId()
  const stoppedAt = r.events.findLast(({ type }) => type === 'stop')?.ts ?? ''
  const left = tasksToHear(r)
    .flatMap(queued)
    .filter(({ id, by, at }) => (before || by === me) && at > stoppedAt && !takenUp.has(id))
  const can = left.length > 0 && (await whoCanHere(r.stage)).ok
  if (!can || isBusy(r) || elsewhereOf(r)) return false
  for (const { id } of left) takenUp.add(id)
  talkDrive(r)
  return true
}

/** Messages that came too late for the work that has just ended. */
export function afterWork(r: Stage06Memory): void {
  void store.change(r.project.id, same => (nextTalk(same) ? talkDrive(same) : ok(null)))
}
