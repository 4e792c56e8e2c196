// What a stage tells the store about itself (`StageSpec`), and what its operations get for that (`StageStore`). `K` is the
// kind of the stage, as 'features', and `R` the type of its record: the fields of `StageRecord`, and its own.

import type { StageView } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import type { Result } from '../../core/result'
import type { MergedPhase, PhaseTarget, StageFile } from '../../git'
import type { CommonDriver } from '../../pipeline'
import type { Fact } from '../../session'
import type { Artifact, Project, Run, RunLogChunk, StageKind } from '../../session/records'
import type { LogLine } from './log'
import type { StageRecord } from './record'

/** What a stage shows beside what every stage shows. */
export type OwnView<K extends StageKind> = Omit<StageViews[K], keyof StageView> & Partial<StageViews[K]>

export interface StageSpec<K extends StageKind, R extends StageRecord> {
  kind: K
  /** "This project’s template has no <name> stage." */
  name: string
  /** Why nothing can be changed while work goes on: "The feature list is still being built." */
  busy: string

  // ── Reading a record, in this order ────────────────────────────────────────────────────────────────────────────

  /** The stage's own fields, before anything is known. */
  blank(): Omit<R, keyof StageRecord>
  /**
   * Puts into the record what the stage needs of the project and its artifacts. Called again whenever they are read
   * again.
   */
  takeArtifacts(record: R, artifacts: Artifact[]): void
  /** Reads what is in neither the artifacts nor the log. */
  load?(record: R): Promise<Result<unknown>>
  /** Which logs tell the stage's story. Without it, every line of every run is read. */
  logs?(record: R): { runs: readonly Run[]; only?: 'system' }
  /** Changes the record by what a line of the log says. It reads and writes nothing else. */
  fold(record: R, line: LogLine): void
  /** Begins what goes on by itself: timers, and work that was cut off. */
  onLoaded?(record: R): void
  /** Ends what `onLoaded` has begun. */
  onDropped?(record: R): void

  // ── Reading it again ───────────────────────────────────────────────────────────────────────────────────────────

  /** Text that changes when the record has to be read again. Without it, any activity of the project is a reason. */
  activityOf?(project: Project): string
  /** Whether new lines of the log show that others have got further than the record knows. */
  isOutdated?(record: R): boolean
  /** The fields of the old record that are known to this process alone. They are laid over the newly read one. */
  keepOnReload?(old: R, loaded: R): Partial<R>
  /** Reads again, after work, what others may have changed meanwhile and `takeArtifacts` isn't told. */
  refresh?(record: R): Promise<unknown>

  // ── Showing it ─────────────────────────────────────────────────────────────────────────────────────────────────

  /** The screens get this, and never the record itself. */
  view(record: R): OwnView<K>
  /** The shortest time between two views, for a stage whose view is large. */
  paceMs?: number | ((record: R) => number)
  /** What the stage waits for from a person: "Your answers" */
  waits?(record: R): string | null
  /** The ends of the terminals that this process knows, by name. `peek` gives them to the support tools. */
  localLogs?(record: R): Record<string, unknown[]>

  // ── Approving it ───────────────────────────────────────────────────────────────────────────────────────────────

  /**
   * What a click on "Approve" would approve: its name, and all that belongs to it as ids, numbers and digests. Null:
   * nothing is up for approval. It is asked for each view, so it has to be quick.
   */
  approves?(record: R): { what: string; pieces: unknown } | null
  /**
   * What the computer that has made the result says of others' work in it, in sentences. Without it, the reasons for
   * which its run waits for a person.
   */
  ownWorkTold?(record: R): readonly string[]
  /** The phase that is up for approval, where each phase has a branch of its own. */
  phase?(record: R): PhaseTarget['phase'] | null
  /** The stage's documents as they were approved. They are merged into the base branch. */
  approvedFiles?(record: R): Promise<StageFile[]>
  /** The phases that are on the base branch already. */
  merges?(record: R): readonly MergedPhase[]
  /** The state of the code that was approved. Without it, the stage's branch is merged as it is. */
  checkedCode?(record: R): string | null
}

export interface ReloadOption {
  /** Reads the record again, even if it seems to be current. */
  reload?: boolean
}

export interface StageStore<K extends StageKind, R extends StageRecord> {
  // ── Finding a record ───────────────────────────────────────────────────────────────────────────────────────────

  /**
   * The project's record, read again if it is outdated. It stays as it is while it is in use or the service can't be
   * reached.
   */
  recordOf(projectId: string, options?: ReloadOption): Promise<Result<R>>
  /** Does something with the record that may also be done while the stage works. */
  use<T>(
    projectId: string,
    operation: (record: R) => Result<T> | Promise<Result<T>>,
    options?: ReloadOption,
  ): Promise<Result<T>>
  /** Changes the record. Refused while main work goes on, here or on another computer. */
  change<T>(
    projectId: string,
    operation: (record: R) => Result<T> | Promise<Result<T>>,
    options?: ReloadOption,
  ): Promise<Result<T>>
  /** Reads project, runs and artifacts again. */
  refresh(record: R): Promise<Result<Project>>
  /** Looks for what somebody has committed on the stage's branch themselves. It asks the remote, too, unless told not to. */
  seeOwnCommits(record: R, options?: { fetches?: boolean }): Promise<void>

  // ── Showing it ─────────────────────────────────────────────────────────────────────────────────────────────────

  /** The answer of an operation: the view of the record. */
  reply(record: R): Result<StageViews[K]>
  /** Sends the view to the screens at once, or within so many milliseconds where it changes many times a second. */
  emit(record: R, withinMs?: number): void
  /** Sends the view when work has ended. A record that was to be forgotten meanwhile is let go. */
  showAfterWork(record: R): void

  // ── What the stage says of itself ──────────────────────────────────────────────────────────────────────────────

  /** What is up for approval, and the mark that an approval has to send along. */
  approves(record: R): StageView['approves']
  /** What the stage will need of a person once its work has ended. */
  waits(record: R): string | null
  approvedFiles(record: R): Promise<StageFile[]>
  checkedCode(record: R): string | null

  // ── The log ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Folds the lines into the record at once, and sends them to the run's log. It never fails and never waits. */
  log(record: R, run: Run, lines: readonly RunLogChunk[]): void
  /** Sends a request that the service must get, however late. */
  post(record: R, fact: Fact): void
  /** Ends when the service has got everything that was written. */
  delivered(record: R, signal?: AbortSignal): Promise<void>
  /** Folds what others have written into the run's log since it was read. */
  readOn(record: R, run: Run): Promise<void>

  /** Asks the main work to stop, and doesn't wait for its end. */
  cancel(projectId: string): void
  /** What the application needs of every stage. It becomes a part of the stage's `StageDriver`. */
  driver: CommonDriver<StageViews[K]> & {
    state(projectId: string, refresh?: boolean): Promise<Result<StageViews[K]>>
  }
}
