// Keeps one record a project for a stage driver: loads it, notices when it has become outdated, and shows it to the
// screens. A driver gives a `StageSpec` and gets the `StageStore` that its operations work with.

import { runningIn } from '../../agents'
import { fail, ok, type Result } from '../../core/result'
import type { WorkItem } from '../../core/work-guard'
import { findCheckout } from '../../git'
import {
  activeWorkspaceId,
  getArtifacts,
  getProject,
  inWorkspace,
  listStageRuns,
  runsIteration,
  stageOfKind,
} from '../../session'
import type { Artifact, Project, Run, Stage, StageKind } from '../../session/records'
import { isBusy, type StageRecord } from './stage-record'
import { QUITTING } from './work'

export interface StageSpec<R extends StageRecord, V> {
  kind: StageKind
  /** "This project’s template has no <name> stage." */
  name: string
  /** What the driver adds to the record, before anything is known. */
  blank(): Omit<R, keyof StageRecord>
  /** Takes what the driver needs of the project and its artifacts, also when they are read again. */
  place(r: R, artifacts: Artifact[]): void
  /** Reads the rest, above all the logs. */
  load(r: R): Promise<Result<unknown>>
  /** What only this process knows, laid over a record that was loaded again. */
  keep?(old: R): Partial<R>
  /** Something is left to do that a new load takes care of. */
  unsettled?(r: R): boolean
  /** The only shape that leaves the driver. */
  view(r: R): V
}

export interface StageStore<R extends StageRecord, V> {
  /** The record as it is now. One that is busy is never replaced; one that the service can't be asked about stays. */
  recordOf(projectId: string, reload?: boolean): Promise<Result<R>>
  use(
    projectId: string,
    operation: (r: R) => Result<V> | Promise<Result<V>>,
    reload?: boolean,
  ): Promise<Result<V>>
  /** Reads project, runs and artifacts again. */
  refresh(r: R): Promise<Result<Project>>
  reply(r: R): Result<V>
  emit(r: R): void
  /** For what changes many times a second. */
  emitSoon(r: R): void
  /** After work: shows the record, or lets go of one that was to be forgotten meanwhile. */
  rest(r: R): void
  onState(listener: (view: V) => void): void
  /** The view of a record that is in memory already. */
  peek(projectId: string): V | null
  forget(projectId: string): void
  /** Only asks the work to stop. */
  cancel(projectId: string): void
  /** When the application quits: what is stopped by it writes nothing more. */
  cancelAll(): void
  running(): WorkItem[]
}

const SOON_MS = 100

export const runsOf = (project: Project, stage: Stage): Promise<Result<Run[]>> =>
  listStageRuns(project.id, stage.number, runsIteration(project, stage))

export function stageStore<R extends StageRecord, V>(spec: StageSpec<R, V>): StageStore<R, V> {
  const records = new Map<string, R>()
  const loads = new Map<string, Promise<Result<R>>>()
  const leaving = new WeakSet<R>()
  const pending = new WeakSet<R>()
  let listener: (view: V) => void = () => {}

  async function recordOf(projectId: string, reload = false): Promise<Result<R>> {
    const known = records.get(projectId)
    if (known && (isBusy(known) || (!reload && (await isCurrent(known))))) return ok(known)
    const load = loads.get(projectId) ?? loadNow(projectId).finally(() => loads.delete(projectId))
    loads.set(projectId, load)
    return load
  }

  async function isCurrent(r: R): Promise<boolean> {
    if (r.workspaceId !== activeWorkspaceId()) return false
    const project = await getProject(r.project.id)
    // Reading it may have shown that a new iteration began.
    if (records.get(r.project.id) !== r) return false
    if (!project.ok || isBusy(r)) return true
    const isSameIteration = runsIteration(project.data, r.stage) === r.iteration
    // Everything changes the last activity but the logs, which only this driver writes.
    const isUnchanged = project.data.lastActivity === r.project.lastActivity
    return isSameIteration && isUnchanged && !spec.unsettled?.(r)
  }

  async function loadNow(projectId: string): Promise<Result<R>> {
    const writes = records.get(projectId)?.writes
    await writes
    const workspaceId = activeWorkspaceId()
    const loaded = await inWorkspace(workspaceId, () => load(projectId, workspaceId))
    const known = records.get(projectId)
    if (known && isBusy(known)) return ok(known)
    // An edit that was made meanwhile may be missing in what was read.
    if (known && known.writes !== writes) return loadNow(projectId)
    if (!loaded.ok) return loaded
    // Whoever holds the record, goes on with the same one.
    const r = known ? Object.assign(known, loaded.data, spec.keep?.(known)) : loaded.data
    records.set(projectId, r)
    return ok(r)
  }

  async function load(projectId: string, workspaceId: string | null): Promise<Result<R>> {
    const project = await getProject(projectId)
    if (!project.ok) return project
    const stage = stageOfKind(project.data.stages, spec.kind)
    if (!stage) return fail('not_found', `This project’s template has no ${spec.name} stage.`)
    const [runs, artifacts, checkout] = await Promise.all([
      runsOf(project.data, stage),
      getArtifacts(projectId),
      findCheckout(projectId),
    ])
    if (!runs.ok) return runs
    if (!artifacts.ok) return artifacts
    const base: StageRecord = {
      project: project.data,
      stage,
      runs: runs.data,
      iteration: runsIteration(project.data, stage),
      checkout,
      missingRepository: null,
      workspaceId,
      working: null,
      held: false,
      controller: null,
      writes: Promise.resolve(),
      error: null,
    }
    const r = { ...spec.blank(), ...base } as R
    spec.place(r, artifacts.data)
    const rest = await spec.load(r)
    return rest.ok ? ok(r) : rest
  }

  const emit = (r: R) => listener(spec.view(r))

  const store: StageStore<R, V> = {
    recordOf,
    async use(projectId, operation, reload) {
      const found = await recordOf(projectId, reload)
      if (!found.ok) return found
      const r = found.data
      // Whatever it starts stays there, also when the user looks at another workspace meanwhile.
      return inWorkspace(r.workspaceId, () => operation(r))
    },
    async refresh(r) {
      const project = await getProject(r.project.id)
      if (!project.ok) return project
      const stage = stageOfKind(project.data.stages, spec.kind) ?? r.stage
      const [runs, artifacts] = await Promise.all([runsOf(project.data, stage), getArtifacts(r.project.id)])
      Object.assign(r, { project: project.data, stage }, runs.ok && { runs: runs.data })
      if (artifacts.ok) spec.place(r, artifacts.data)
      return project
    },
    reply: r => ok(spec.view(r)),
    emit,
    emitSoon(r) {
      if (pending.has(r)) return
      pending.add(r)
      setTimeout(() => {
        pending.delete(r)
        if (records.get(r.project.id) === r) emit(r)
      }, SOON_MS).unref()
    },
    rest(r) {
      if (leaving.delete(r)) records.delete(r.project.id)
      emit(r)
    },
    onState(hears) {
      listener = hears
    },
    peek(projectId) {
      const r = records.get(projectId)
      return r ? spec.view(r) : null
    },
    forget(projectId) {
      const r = records.get(projectId)
      if (r && isBusy(r)) leaving.add(r)
      else records.delete(projectId)
    },
    cancel: projectId => records.get(projectId)?.controller?.abort(),
    cancelAll() {
      for (const r of records.values()) r.controller?.abort(QUITTING)
    },
    running: () => runningIn(records.values()),
  }
  return store
}
