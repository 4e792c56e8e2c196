// The part of a stage's store that shows its records to the screens: what they get, and how often.

import { createHash } from 'node:crypto'
import type { StageView } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import { wayOf } from '../../core/result'
import type { Stage, StageKind } from '../../session/records'
import { elsewhereOf, newestRun, type StageRecord } from './record'
import { isOpen } from './runs'
import type { RecordLoader } from './store-loading'
import type { StageSpec } from './store-types'

/** What every stage shows, and what this one adds to it. */
export function viewOf<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  record: R,
): StageViews[K] {
  const { project, takenOver } = record
  const run = newestRun(record)
  const hasOpenRun = run !== null && isOpen(run)
  const wasTakenOver = run !== null && takenOver?.run === run.id && record.stage.status !== 'done'

  const common: StageView = {
    projectId: project.id,
    stage: stageNow(record),
    run,
    working: record.working,
    elsewhere: elsewhereOf(record),
    ...(wasTakenOver && { takenOver }),
    ...(project.paused && !hasOpenRun && { pipelinePaused: true as const }),
    way: wayOf(record.error),
    waits: spec.waits?.(record) ?? null,
    approves: approvalOf(spec, record),
  }
  return { ...common, ...spec.view(record) } as unknown as StageViews[K]
}

/** The stage with the status of its open run: that is known here before the project is read again. */
function stageNow(record: StageRecord): Stage {
  const run = newestRun(record)
  if (!run || !isOpen(run)) return record.stage
  return { ...record.stage, status: run.status === 'queued' ? 'queued' : 'running' }
}

/** What a click on "Approve" would approve now, with a digest of it as the mark. Null: nothing is up for approval. */
export function approvalOf<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  record: R,
): StageView['approves'] {
  const approval = spec.approves?.(record)
  if (!approval) return null
  const { ownCommits, ownBranch: branch, checkout } = record
  // Without a clone, nobody can look for such commits here.
  const ownWork = checkout ? [] : (spec.ownWorkTold?.(record) ?? newestRun(record)?.holdReasons ?? [])
  const commitIds = ownCommits.map(({ sha }) => sha)
  const pieces = JSON.stringify([record.project.id, spec.kind, approval.pieces, ...commitIds])
  return {
    what: approval.what,
    mark: createHash('sha256').update(pieces).digest('hex').slice(0, 24),
    ...(ownWork.length && { ownWork }),
    ...(ownCommits.length && { ownCommits, place: { folder: checkout?.display ?? '', branch } }),
  }
}

/**
 * The shortest time that `emit` can be given. With it, the view isn't sent at once, but after a load that is under way, and all
 * that changes within the same millisecond shares one view.
 */
export const AFTER_LOAD_MS = 1

type Listener<K extends StageKind> = (view: StageViews[K]) => void

interface ViewSender<K extends StageKind, R extends StageRecord> {
  /**
   * Shows the record at once, or within so many milliseconds. It takes longer only where the stage wants a pause between two
   * views, or a load is under way.
   */
  emit(record: R, withinMs?: number): void
  /** Takes the one listener that hears every new view. */
  onState(listener: Listener<K>): void
}

interface SenderParts<R extends StageRecord> {
  /** The records in memory, by project id. */
  records: ReadonlyMap<string, R>
  loader: RecordLoader<R>
  /** Whether the record belongs to somebody who doesn't use this computer any more, or to a workspace that the user is out of. */
  isAbandoned(record: R): boolean
}

export function viewSender<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  { records, loader, isAbandoned }: SenderParts<R>,
): ViewSender<K, R> {
  let listener: Listener<K> = () => {}
  /** When each record was last shown, by the clock of `performance.now()`. */
  const shownAt = new WeakMap<R, number>()
  /** Timers of the records that are about to be shown. */
  const timers = new WeakMap<R, NodeJS.Timeout>()

  const isInMemory = (record: R) => records.get(record.project.id) === record

  function emit(record: R, withinMs = 0): void {
    if (isAbandoned(record)) return
    const waitMs = Math.max(withinMs, restOfPaceMs(record))
    if (waitMs <= 0) {
      clearTimeout(timers.get(record))
      timers.delete(record)
      show(record)
    } else if (!timers.has(record)) {
      timers.set(record, setTimeout(() => void showAfterLoad(record), waitMs).unref())
    }
  }

  /** How long the last view has to stay yet, where the stage wants a pause between two of them. */
  function restOfPaceMs(record: R): number {
    const paceMs = typeof spec.paceMs === 'function' ? spec.paceMs(record) : spec.paceMs
    if (!paceMs || !isInMemory(record)) return 0
    return (shownAt.get(record) ?? 0) + paceMs - performance.now()
  }

  function show(record: R): void {
    shownAt.set(record, performance.now())
    listener(viewOf(spec, record))
  }

  async function showAfterLoad(record: R): Promise<void> {
    timers.delete(record)
    await loader.afterLoad(record.project.id)
    if (isInMemory(record)) show(record)
  }

  return {
    emit,
    onState(newListener) {
      listener = newListener
    },
  }
}
