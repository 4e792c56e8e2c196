// What a stage driver tells of its stage, and what it gets for that: the store that its operations work with.

import type { StageView } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import type { Result } from '../../core/result'
import type { MergedPhase, PhaseTarget, StageFile } from '../../git'
import type { Driven } from '../../pipeline'
import type { Fact } from '../../session'
import type { Artifact, Project, Run, RunLogChunk, StageKind } from '../../session/records'
import type { LogLine } from './log'
import type { StageRecord } from './record'

/** What a driver shows of its stage, beside what every stage shows. */
export type OwnView<K extends StageKind> = Omit<StageViews[K], keyof StageView> & Partial<StageViews[K]>

export interface StageSpec<K extends StageKind, R extends StageRecord> {
  kind: K
  /** "This project’s template has no <name> stage." */
  name: string
  /** Why nothing can be changed now: "The feature list is still being built." */
  busy: string
  /** What the driver adds to the record, before anything is known. */
  blank(): Omit<R, keyof StageRecord>
  /** Takes what the driver needs of the project and its artifacts, also when they are read again. */
  place(record: R, artifacts: Artifact[]): void
  /** Reads what is in neither the artifacts nor the log, before the log is folded. */
  load?(record: R): Promise<Result<unknown>>
  /** Reads again, after work, what others may have changed meanwhile and `place` isn't told. */
  refresh?(record: R): Promise<unknown>
  /** What a line of the log means for the record: no input or output. */
  fold(record: R, line: LogLine): void
  /** Which logs tell the stage's story. Without it, every line of every run. */
  logs?(record: R): { runs: readonly Run[]; only?: 'system' }
  /** What only this process knows, laid over a record that was loaded again. */
  keep?(old: R, loaded: R): Partial<R>
  /** A change of it makes the record outdated. Without it, any activity of the project does. */
  watched?(project: Project): string
  /** What was read on in the log shows that others have got further than the record knows. */
  isOutdated?(record: R): boolean
  /** Begins what goes on by itself: timers, work that was cut off. */
  loaded?(record: R): void
  /** Ends what `loaded` has begun. */
  dropped?(record: R): void
  /** How long a view that has been shown stays at least: a large one costs time. */
  paceMs?: number | ((record: R) => number)
  /** The only shape that leaves the driver. */
  view(record: R): OwnView<K>
  /** What `peek` gives beside the view, for support: the ends of the terminals that this process knows. */
  localLogs?(record: R): Record<string, unknown[]>
  /** All that a click on "Approve" would approve, as ids, numbers and digests: it is read at every push. */
  approves?(record: R): { what: string; pieces: unknown } | null
  /** The phase that is up for approval, where each has a branch of its own. */
  phase?(record: R): PhaseTarget['phase'] | null
  /** What the stage waits for from a person: "Your answers" */
  waits?(record: R): string | null
  /** The stage's documents as they were approved, for the base branch. */
  approvedFiles?(record: R): Promise<StageFile[]>
  /** The phases that are on the base branch. */
  merges?(record: R): readonly MergedPhase[]
  /** The state of the code that the stage was approved for. Without it, its branch is merged as it is. */
  checkedCode?(record: R): string | null
}

export interface StageStore<K extends StageKind, R extends StageRecord> {
  /** The record as it is now. One that is in use is never replaced; one that the service can't be asked about stays. */
  recordOf(projectId: string, reload?: boolean): Promise<Result<R>>
  use<T>(
    projectId: string,
    operation: (record: R) => Result<T> | Promise<Result<T>>,
    reload?: boolean,
  ): Promise<Result<T>>
  /** The same for what changes something: the work here, or on another computer, must end before. */
  change<T>(
    projectId: string,
    operation: (record: R) => Result<T> | Promise<Result<T>>,
    reload?: boolean,
  ): Promise<Result<T>>
  /** Reads project, runs and artifacts again. */
  refresh(record: R): Promise<Result<Project>>
  reply(record: R): Result<StageViews[K]>
  /** Shows the record at once, or within so many milliseconds, when it changes many times a second. */
  emit(record: R, withinMs?: number): void
  /** After work: shows the record, or lets go of one that was to be forgotten meanwhile. */
  rest(record: R): void
  /** Looks for what somebody has committed on the stage's branch themselves. */
  seeOwnCommits(record: R, fetches?: boolean): Promise<void>
  /** What is up for approval now. */
  approves(record: R): StageView['approves']
  /** What the stage needs of a person once its work has ended. */
  waits(record: R): string | null
  approvedFiles(record: R): Promise<StageFile[]>
  checkedCode(record: R): string | null

  /** Into the record at once, and into the run's log in time: it never fails and never waits. */
  log(record: R, run: Run, lines: readonly RunLogChunk[]): void
  /** A small fact that the service must hear, however late. */
  post(record: R, fact: Fact): void
  /** Ends when the service has heard everything. */
  delivered(record: R, signal?: AbortSignal): Promise<void>
  /** Folds what others have written into the run's log since it was read. */
  readOn(record: R, run: Run): Promise<void>

  /** Only asks the main work to stop. */
  cancel(projectId: string): void
  /** For `StageDriver`. */
  driver: Driven<StageViews[K]> & {
    state(projectId: string, refresh?: boolean): Promise<Result<StageViews[K]>>
  }
}
