// How far the stage, its phases and their tasks are. Whatever shows or decides something asks here.

import { newFailure } from '../../../core/result'
import type { MergedPhase } from '../../../git'
import { isStageDone } from '../../../pipeline'
import type { Stage, TaskStatus } from '../../../session/records'
import { elsewhereOf, isBusy } from '../../common/record'
import { taskLabel } from '../tasks/ids'
import type { Stage06Memory } from './memory'
import type { PhaseRow, PhaseStatus, Stage06Phase, TaskRow, Waiting } from './records'
import { currentReturn } from './returns'

/** The phase that is built or reviewed: the first that isn't merged. Null: all are. */
export const currentRow = ({ phases }: Pick<Stage06Memory, 'phases'>): PhaseRow | null =>
  phases.find(({ api }) => api.status !== 'merged') ?? null

export const phaseTitle = ({ api }: Pick<PhaseRow, 'api'>): string => `Phase ${api.number} · ${api.name}`

/** The phases that are on the base branch, each with the commit that stands for it. */
export const mergedPhases = ({ phases }: Pick<Stage06Memory, 'phases'>): MergedPhase[] =>
  phases.flatMap(({ api: { number, name, status }, mergeSha, commits, pr }) => {
    const commit = mergeSha ?? commits.at(-1)?.sha
    return status === 'merged' && commit ? { number, name, commit, isPublished: pr?.state === 'merged' } : []
  })

/** Whether nothing more is to be done on a task with this status. */
export const closed = (status: TaskStatus): boolean => status === 'done' || status === 'canceled'

/** A stage that was edited after its approval waits for another one. That holds up merging, but not building. */
const wasApproved = (stage: Stage): boolean => isStageDone(stage) || stage.gate.approvedAt !== null

/** "returned": all phases are merged, but a later stage has sent the work back to be mended. */
export function stagePhase(record: Stage06Memory): Stage06Phase {
  const current = currentRow(record)
  if (!current && isStageDone(record.stage)) return 'approved'
  if (record.upstream && !wasApproved(record.upstream)) return 'locked'
  if (!current) {
    if (currentReturn(record)) return 'returned'
    return record.phases.length ? 'review' : 'not_started'
  }

  const status = phaseStatus(record, current)
  if (status === 'review') return 'review'
  const isUntouched = record.phases.every(({ api, startedAt }) => api.status === 'pending' && !startedAt)
  return status === 'pending' && !record.working && isUntouched ? 'not_started' : 'building'
}

/**
 * Whether the stage waits for an approval. That isn't so yet when the last task is done, but the work ended before the phase
 * was made ready for its review.
 */
export const isUpForReview = (record: Stage06Memory): boolean =>
  stagePhase(record) === 'review' && currentRow(record)?.finishedAt !== null

export function phaseStatus(
  record: Stage06Memory,
  { api, startedAt, planned, tasks }: PhaseRow,
): PhaseStatus {
  if (api.status === 'merged') return 'merged'
  if (record.working?.planning && record.working.phase === api.number) return 'planning'
  if (!planned) return api.status === 'pending' && !startedAt ? 'pending' : 'planning'
  return tasks.length && tasks.every(({ status }) => closed(status)) ? 'review' : 'building'
}

export const isStuck = ({ status }: { status: TaskStatus }): boolean =>
  status === 'blocked' || status === 'failed'

/** The task that holds up the phase until a person helps it on. */
export const stuckTask = ({ tasks }: PhaseRow): TaskRow | null => tasks.find(isStuck) ?? null

/**
 * Why the build stands still, and what the user can do about it. An error is known only where it came up: after a restart, and
 * on other computers, the task that is stuck tells it.
 */
export function stopReasonOf(record: Stage06Memory): Pick<Stage06Memory, 'error' | 'recovery'> {
  const { error, recovery } = record
  const row = currentRow(record)
  const task = row && stuckTask(row)
  const isAtRest = !isBusy(record) && !elsewhereOf(record) && stagePhase(record) === 'building'
  if (!task || error !== null || !isAtRest) return { error, recovery }

  const whatHappened = `${taskLabel(task)} ${task.status === 'blocked' ? 'is blocked' : 'failed'}`
  const message = task.reason ? `${whatHappened}: ${task.reason}` : `${whatHappened}.`
  return {
    error: newFailure(task.status, message, task.way),
    recovery: { kind: 'task', phase: row.api.number, task: task.vaskId },
  }
}

/** What the stage waits for. Null: for nothing, also when the task was skipped, merged or answered meanwhile. */
export function waitingOf({ phases, waiting }: Pick<Stage06Memory, 'phases' | 'waiting'>): Waiting | null {
  const row = phases.find(({ api }) => api.number === waiting?.phase)
  const task = row?.tasks.find(({ vaskId }) => vaskId === waiting?.task)
  if (!task || task.status === 'canceled' || row?.api.status === 'merged') return null
  return waiting?.reason === 'question' && task.question === null ? null : waiting
}

/** The task whose agent waits for an answer. */
export function askingTask(record: Pick<Stage06Memory, 'phases' | 'waiting'>): TaskRow | undefined {
  const waiting = waitingOf(record)
  return waiting?.reason === 'question'
    ? currentRow(record)?.tasks.find(({ vaskId }) => vaskId === waiting.task)
    : undefined
}

/**
 * The task that is built next: the first that is open and depends on no unfinished one. Tasks that depend on each other, or on
 * a later phase, would never begin: when no task is stuck, the first open one is next all the same.
 */
export function nextTask({ phases }: Pick<Stage06Memory, 'phases'>, { tasks }: PhaseRow): TaskRow | null {
  const open = tasks.filter(({ status }) => status === 'pending' || status === 'in_progress')
  const unfinished = new Set(
    phases.flatMap(row => row.tasks.filter(({ status }) => !closed(status)).map(({ vaskId }) => vaskId)),
  )
  const ready = open.find(({ dependsOn }) => !dependsOn.some(id => unfinished.has(id)))
  if (ready) return ready
  return tasks.some(isStuck) ? null : (open[0] ?? null)
}
