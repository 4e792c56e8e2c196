// The part of a stage's store that ends work and lets go of records: when the user stops a project's work or deletes it,
// when the application quits, when somebody else begins to use this computer, and when the user is removed from a workspace.

import type { Work } from '../../core/bridge/stage-view'
import type { WorkItem } from '../../core/work-guard'
import type { StageKind } from '../../session/records'
import { isInUse, type StageRecord } from './record'
import type { StageSpec } from './store-types'
import { isIdle, QUITTING, STOPPED } from './work'

/** Work that takes longer to stop is left to itself, unless it has said that it needs more time. */
const LONGEST_STOP_MS = 30_000

interface WorkStopper<R extends StageRecord> {
  /** Asks the main work of a project to stop, and doesn't wait for its end. */
  cancel(projectId: string): void
  /** Ends all work of a project, and lets go of its record. */
  halt(projectId: string): Promise<void>
  /** Lets go of a project's record, at once or when it is no longer in use. */
  forget(projectId: string): void
  /** Lets go of the record if it was to be forgotten while it was in use. */
  dropIfForgotten(record: R): void
  cancelAll(): void
  /** Ends the work of a workspace and lets go of its records. Without an id, those of all workspaces. */
  leave(workspaceId?: string): void
  /** Whether the record belongs to somebody who doesn't use this computer any more, or to a workspace that the user is out of. */
  isAbandoned(record: R): boolean
  /** How often this computer has got another user. */
  userChanges(): number
  /** The work under way, for the question at quit and for the runs that a crash leaves behind. */
  running(): WorkItem[]
}

/** `records` are those in memory, by project id. */
export function workStopper<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  records: Map<string, R>,
): WorkStopper<R> {
  const forgottenInUse = new WeakSet<R>()
  /** Records that `leave` has let go of. Their work may take a while to end. */
  const abandoned = new Set<R>()
  let userChanges = 0

  function drop(record: R): void {
    if (records.get(record.project.id) !== record) return
    spec.onDropped?.(record)
    records.delete(record.project.id)
  }

  function abort(record: R, reason: string): void {
    record.controller?.abort(reason)
    for (const { controller } of record.sideWork.values()) controller.abort(reason)
  }

  return {
    cancel(projectId) {
      records.get(projectId)?.controller?.abort(STOPPED)
    },

    async halt(projectId) {
      const record = records.get(projectId)
      if (!record) return
      // Timers of the stage must not begin anything new meanwhile.
      spec.onDropped?.(record)
      abort(record, STOPPED)
      const windDownsMs = worksOf(record).map(({ windDownMs = 0 }) => windDownMs)
      await isIdle(record, Math.max(LONGEST_STOP_MS, ...windDownsMs), isInUse)
      drop(record)
    },

    forget(projectId) {
      const record = records.get(projectId)
      if (!record) return
      if (isInUse(record)) forgottenInUse.add(record)
      else drop(record)
    },

    dropIfForgotten(record) {
      if (!forgottenInUse.has(record) || isInUse(record)) return
      forgottenInUse.delete(record)
      drop(record)
    },

    cancelAll() {
      for (const record of records.values()) abort(record, QUITTING)
    },

    leave(workspaceId) {
      if (!workspaceId) userChanges++
      for (const record of [...records.values()]) {
        if (workspaceId && record.workspaceId !== workspaceId) continue
        abandoned.add(record)
        abort(record, QUITTING)
        drop(record)
      }
    },

    isAbandoned: record => abandoned.has(record),
    userChanges: () => userChanges,

    running: () => [
      ...[...records.values()].flatMap(workItemsOf),
      // The work guard has taken note of their runs when the user left, and closes them itself.
      ...[...abandoned].flatMap(workItemsOf).map(item => ({ ...item, runId: undefined })),
    ],
  }
}

/** The main work and all side work. */
const worksOf = ({ working, sideWork }: StageRecord): Work[] => [
  ...(working ? [working] : []),
  ...[...sideWork.values()].map(({ work }) => work),
]

/**
 * The record's work as the work guard lists it. Only the main work names a run, or null as long as it is about to begin
 * one.
 */
const workItemsOf = (record: StageRecord): WorkItem[] =>
  worksOf(record)
    // Nothing is lost when harmless work ends with the application.
    .filter(({ harmless }) => !harmless)
    .map(work => ({
      projectId: record.project.id,
      project: record.project.name,
      stage: record.stage.number,
      // `activity` may only tell of a detail, and `whole` names the work as a whole.
      activity: work.whole ?? work.activity,
      windDownMs: work.windDownMs,
      ...(work === record.working && { runId: record.drivenRunId }),
      ...(record.workspaceId && { workspaceId: record.workspaceId }),
    }))
