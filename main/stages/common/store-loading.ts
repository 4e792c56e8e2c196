// The part of a stage's store that finds the record of a project. It is read from the pipeline service when somebody first
// asks for it, and again once it is outdated. While something is being done with it, it is never replaced.

import { runsIteration } from '../../../common/iterations'
import { stageOfKind } from '../../../common/stage-kinds'
import { fail, ok, type Result } from '../../core/result'
import { branchToApprove, findCheckout, ownWork } from '../../git'
import {
  activeWorkspaceId,
  getArtifacts,
  getProject,
  inWorkspace,
  listStageRuns,
  outboxOf,
} from '../../session'
import type { Project, Run, Stage, StageKind } from '../../session/records'
import { isBusy, isInUse, newestRun, repositoryOf, type StageRecord, targetOf } from './record'
import type { RunLogs } from './store-log'
import type { ReloadOption, StageSpec } from './store-types'

export interface RecordLoader<R extends StageRecord> {
  recordOf(projectId: string, options?: ReloadOption): Promise<Result<R>>
  /** Ends with the load that is under way for the project, if there is one. */
  afterLoad(projectId: string): Promise<unknown>
}

interface LoaderParts<R extends StageRecord> {
  /** The records in memory, by project id. */
  records: Map<string, R>
  logs: RunLogs<R>
  /** How often this computer has got another user. */
  userChanges(): number
  /** Hears of each record that was read anew. */
  onLoaded(record: R): void
}

export function recordLoader<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  { records, logs, userChanges, onLoaded }: LoaderParts<R>,
): RecordLoader<R> {
  /** The loads under way, by project id. Whoever asks meanwhile waits for the same one. */
  const loads = new Map<string, Promise<Result<R>>>()

  async function recordOf(projectId: string, { reload = false }: ReloadOption = {}): Promise<Result<R>> {
    const record = records.get(projectId)

    if (record && isInUse(record)) {
      // Side work may take long, and what others change meanwhile has to show.
      if (reload && !isBusy(record)) await refreshRecord(spec, record)
      return ok(record)
    }

    if (record && !reload) {
      // A load that is under way has been started because this record is outdated.
      const loaded = await loads.get(projectId)
      if (loaded?.ok) return loaded
      // Where the service can't be asked, the stage goes on with what is known.
      const loadFailed = loaded !== undefined
      if (loadFailed || (await isCurrent(record))) return ok(record)
    }

    const load = loads.get(projectId) ?? loadNow(projectId).finally(() => loads.delete(projectId))
    loads.set(projectId, load)
    return load
  }

  /** Whether the record can be shown and worked with as it is, or has to be read again. */
  async function isCurrent(record: R): Promise<boolean> {
    if (record.workspaceId !== activeWorkspaceId()) return false

    // A line that a colleague has added to the log doesn't count as activity of the project, so the log is read as well.
    const run = newestRun(record)
    const [project, checkout] = await Promise.all([
      getProject(record.project.id),
      findCheckout(record.project.id),
      run && logs.readOn(record, run),
    ])

    // When the project turns out to be in a new iteration, its records are forgotten.
    if (records.get(record.project.id) !== record) return false
    if (!project.ok || isInUse(record)) return true

    // Somebody has moved or deleted the folder. Whatever needs the repository next clones it.
    const hasLostCheckout = record.checkout !== null && record.checkout.path !== checkout?.path
    if (hasLostCheckout) return false

    const { activityOf = lastActivity } = spec
    const isSameIteration = runsIteration(project.data, record.stage) === record.iteration
    return (
      isSameIteration && !spec.isOutdated?.(record) && activityOf(project.data) === activityOf(record.project)
    )
  }

  async function loadNow(projectId: string): Promise<Result<R>> {
    const workspaceId = activeWorkspaceId()
    const writesBefore = logs.writeCount(projectId)
    const userChangesBefore = userChanges()
    const loaded = await inWorkspace(workspaceId, () => readRecord(spec, logs, projectId, workspaceId))

    const current = records.get(projectId)
    if (current && isInUse(current)) return ok(current)

    // What was written meanwhile may be missing in what was read, and the new user may not be allowed to see it.
    const isTooOld = logs.writeCount(projectId) !== writesBefore || userChanges() !== userChangesBefore
    if (isTooOld) return loadNow(projectId)
    if (!loaded.ok) return loaded

    // The new content goes into the same object, since others may hold on to it.
    const record = current
      ? Object.assign(current, loaded.data, spec.keepOnReload?.(current, loaded.data))
      : loaded.data
    records.set(projectId, record)
    onLoaded(record)
    return ok(record)
  }

  return {
    recordOf,
    afterLoad: async projectId => loads.get(projectId)?.catch(() => {}),
  }
}

const lastActivity = (project: Project) => project.lastActivity

/** Makes a new record: from the project, its runs and artifacts, then from what the stage adds, and last from the logs. */
async function readRecord<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  logs: RunLogs<R>,
  projectId: string,
  workspaceId: string | null,
): Promise<Result<R>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const stage = stageOfKind(project.data.stages, spec.kind)
  if (!stage) return fail('not_found', `This project’s template has no ${spec.name} stage.`)

  await outboxOf(projectId, stage.number).flush()
  const [runs, artifacts, checkout] = await Promise.all([
    runsOf(project.data, stage),
    getArtifacts(projectId),
    findCheckout(projectId, repositoryOf(project.data)),
  ])
  if (!runs.ok) return runs
  if (!artifacts.ok) return artifacts

  const common: StageRecord = {
    project: project.data,
    stage,
    runs: runs.data,
    iteration: runsIteration(project.data, stage),
    checkout,
    ownCommits: [],
    ownBranch: '',
    missingRepository: null,
    workspaceId,
    working: null,
    controller: null,
    isLocked: false,
    sideWork: new Map(),
    drivenRunId: null,
    readUpTo: {},
    foldedStamps: new Set(),
    arrivedLines: new Map(),
    error: null,
  }
  const record = { ...spec.blank(), ...common } as R
  spec.takeArtifacts(record, artifacts.data)

  const loaded = await spec.load?.(record)
  if (loaded && !loaded.ok) return loaded
  const read = await logs.readAll(record)
  if (!read.ok) return read

  // An approval merges what people have committed themselves, so they have to see it before they approve.
  if (spec.approves?.(record)) await seeOwnCommits(spec, record, { fetches: false })
  return ok(record)
}

/** Reads the project, its runs and artifacts again, and leaves what came from the logs as it is. */
export async function refreshRecord<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  record: R,
): Promise<Result<Project>> {
  const project = await getProject(record.project.id)
  if (!project.ok) return project
  const stage = stageOfKind(project.data.stages, spec.kind) ?? record.stage
  const [runs, artifacts] = await Promise.all([runsOf(project.data, stage), getArtifacts(record.project.id)])

  record.project = project.data
  record.stage = stage
  if (runs.ok) record.runs = runs.data
  if (artifacts.ok) spec.takeArtifacts(record, artifacts.data)
  await spec.refresh?.(record)
  return project
}

/**
 * Asks the service for the stage's runs: those of the current iteration, or all if it was carried over from an earlier
 * one.
 */
export const runsOf = (project: Project, stage: Stage): Promise<Result<Run[]>> =>
  listStageRuns(project.id, stage.number, runsIteration(project, stage))

/** Looks for the commits by people themselves that the next approval would publish. `fetches` asks the remote as well. */
export async function seeOwnCommits<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
  record: R,
  { fetches = true } = {},
): Promise<void> {
  if (!record.checkout) {
    record.ownCommits = []
    return
  }
  const phase = spec.phase?.(record)
  const target = phase ? { ...targetOf(record), phase } : targetOf(record)
  try {
    record.ownCommits = await ownWork(target, { shouldFetch: fetches })
    if (record.ownCommits.length) record.ownBranch = await branchToApprove(target)
  } catch {
    // They are looked for again when the user approves, and whatever is wrong with the repository is told then.
  }
}
