// Keeps one record a project for a stage driver: loads it, folds its log, notices when it has become outdated, and shows
// it to the screens. A driver gives a `StageSpec` and gets the `StageStore` that its operations work with.

import { createHash } from 'node:crypto'
import { runsIteration } from '../../../common/iterations'
import { stageOfKind } from '../../../common/stage-kinds'
import type { StageView, Work } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import { device } from '../../core/device'
import { fail, ok, type Result, wayOf } from '../../core/result'
import type { WorkItem } from '../../core/work-guard'
import { findCheckout, notHere, ownWork } from '../../git'
import {
  activeWorkspaceId,
  driveMark,
  getArtifacts,
  getProject,
  getRunLogsAfter,
  inDrive,
  inWorkspace,
  listStageRuns,
  outboxOf,
} from '../../session'
import type { Project, Run, RunLogLine, Stage, StageKind } from '../../session/records'
import { takeUpMerge } from './approval'
import { isStamp, parseLine } from './log'
import { readyHere } from './ready'
import { elsewhereOf, isBusy, isInUse, newestRun, repositoryOf, type StageRecord, targetOf } from './record'
import { CUT_OFF, close, isOpen } from './runs'
import type { StageSpec, StageStore } from './store-types'
import { isIdle, QUITTING, refusedNow, STOPPED } from './work'

const LONGEST_STOP_MS = 30_000

export const runsOf = (project: Project, stage: Stage): Promise<Result<Run[]>> =>
  listStageRuns(project.id, stage.number, runsIteration(project, stage))

const anyActivity = (project: Project) => project.lastActivity

export function stageStore<K extends StageKind, R extends StageRecord>(
  spec: StageSpec<K, R>,
): StageStore<K, R> {
  const { watched = anyActivity } = spec
  const records = new Map<string, R>()
  const loads = new Map<string, Promise<Result<R>>>()
  const leaving = new WeakSet<R>()
  /** Records of users who have left this computer to another user. */
  const gone = new Set<R>()
  let leaves = 0
  const pending = new WeakMap<R, NodeJS.Timeout>()
  /** When each was last shown. */
  const shown = new WeakMap<R, number>()
  let listener: (view: StageViews[K]) => void = () => {}

  // ── Loading ────────────────────────────────────────────────────────────────────────────────────────────────────

  async function recordOf(projectId: string, reload = false): Promise<Result<R>> {
    const known = records.get(projectId)
    if (known && isInUse(known)) {
      // What goes on beside may take long, and keeps nobody else from changing things.
      if (reload && !isBusy(known)) await store.refresh(known)
      return ok(known)
    }
    if (known && !reload) {
      // One that is being read again is outdated already.
      const loaded = await loads.get(projectId)
      if (loaded?.ok) return loaded
      if (loaded || (await isCurrent(known))) return ok(known)
    }
    const load = loads.get(projectId) ?? loadNow(projectId).finally(() => loads.delete(projectId))
    loads.set(projectId, load)
    return load
  }

  async function isCurrent(record: R): Promise<boolean> {
    if (record.workspaceId !== activeWorkspaceId()) return false
    const run = newestRun(record)
    // A line in the log, like a colleague's edit, is no activity of the project.
    const [project, checkout] = await Promise.all([
      getProject(record.project.id),
      findCheckout(record.project.id),
      run && store.readOn(record, run),
    ])
    // Reading it may have shown that a new iteration began.
    if (records.get(record.project.id) !== record) return false
    if (!project.ok || isInUse(record)) return true
    // Somebody has moved or deleted the folder. Whatever needs the repository next clones it.
    if (record.checkout && record.checkout.path !== checkout?.path) return false
    const isSameIteration = runsIteration(project.data, record.stage) === record.iteration
    return isSameIteration && !spec.isOutdated?.(record) && watched(project.data) === watched(record.project)
  }

  async function loadNow(projectId: string): Promise<Result<R>> {
    const workspaceId = activeWorkspaceId()
    const posted = posts.get(projectId)
    const left = leaves
    const loaded = await inWorkspace(workspaceId, () => load(projectId, workspaceId))
    const known = records.get(projectId)
    if (known && isInUse(known)) return ok(known)
    // What was written meanwhile may be missing in what was read, and another user may not be let to read it.
    if (posts.get(projectId) !== posted || leaves !== left) return loadNow(projectId)
    if (!loaded.ok) return loaded
    // Whoever holds the record goes on with the same one.
    const record = known ? Object.assign(known, loaded.data, spec.keep?.(known, loaded.data)) : loaded.data
    records.set(projectId, record)
    closeCutOff(record)
    spec.loaded?.(record)
    void takeUpMerge(store, record)
    return ok(record)
  }

  /** A run that this computer works on, while nothing here does. The work guard has closed it, unless it couldn't. */
  function closeCutOff(record: R): void {
    const newest = newestRun(record)
    if (!newest || !isOpen(newest) || newest.drive?.device !== device()) return
    void inDrive(driveMark(newest), () => close(store, record, newest, CUT_OFF))
  }

  async function load(projectId: string, workspaceId: string | null): Promise<Result<R>> {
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
    const base: StageRecord = {
      project: project.data,
      stage,
      runs: runs.data,
      iteration: runsIteration(project.data, stage),
      checkout,
      ownCommits: [],
      missingRepository: null,
      workspaceId,
      working: null,
      controller: null,
      held: false,
      beside: new Map(),
      driving: null,
      read: {},
      seen: new Set(),
      error: null,
    }
    const record = { ...spec.blank(), ...base } as R
    spec.place(record, artifacts.data)
    const rest = await spec.load?.(record)
    if (rest && !rest.ok) return rest
    const read = await readLogs(record)
    if (!read.ok) return read
    // They are part of what is approved, whoever asks for the record first.
    if (spec.approves?.(record)) await store.seeOwnCommits(record, false)
    return ok(record)
  }

  // ── The log ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** By project: how often something was written down. */
  const posts = new Map<string, number>()
  const boxOf = ({ project, stage }: R) => outboxOf(project.id, stage.number)

  async function readLogs(record: R): Promise<Result<unknown>> {
    const { runs, only } = spec.logs?.(record) ?? { runs: record.runs }
    const logs = await Promise.all(runs.map(run => getRunLogsAfter(run.id, 0, only)))
    for (const [index, log] of logs.entries()) {
      if (!log.ok) return log
      foldRead(record, runs[index]!, log.data)
    }
    for (const { run, chunks } of boxOf(record).unsent()) {
      const known = runs.find(({ id }) => id === run)
      if (known) {
        for (const { text, ts } of chunks) foldText(record, known, text, ts, ts)
      }
    }
    return ok(null)
  }

  function foldRead(record: R, run: Run, lines: readonly RunLogLine[]): void {
    // Somebody else may have asked for the same lines meanwhile.
    const read = record.read[run.id] ?? 0
    for (const { seq, ts, text } of lines) {
      if (seq > read) foldText(record, run, text, `${run.number}-${seq}`, ts)
    }
    record.read[run.id] = Math.max(read, lines.at(-1)?.seq ?? 0)
  }

  function foldText(record: R, run: Run, text: string, id: string, at: string): void {
    const line = parseLine(text, id, run.number, at)
    if (!line || line.kind === 'git') return
    if (isStamp(at)) {
      // A line arrives twice when the first answer was lost.
      if (record.seen.has(at)) return
      record.seen.add(at)
    }
    spec.fold(record, line)
  }

  const written = ({ project }: R) => void posts.set(project.id, (posts.get(project.id) ?? 0) + 1)

  // ── Showing ────────────────────────────────────────────────────────────────────────────────────────────────────

  function approves(record: R): StageView['approves'] {
    const shown = spec.approves?.(record)
    if (!shown) return null
    const { ownCommits } = record
    const own = ownCommits.map(({ sha }) => sha)
    const pieces = JSON.stringify([record.project.id, spec.kind, shown.pieces, ...own])
    return {
      what: shown.what,
      mark: createHash('sha256').update(pieces).digest('hex').slice(0, 24),
      ...(own.length && { ownCommits }),
    }
  }

  function viewOf(record: R): StageViews[K] {
    const run = newestRun(record)
    const common: StageView = {
      projectId: record.project.id,
      // A run that has just begun is known before the project is read again.
      stage:
        run && isOpen(run)
          ? { ...record.stage, status: run.status === 'queued' ? 'queued' : 'running' }
          : record.stage,
      run,
      working: record.working,
      elsewhere: elsewhereOf(record),
      ...(run &&
        record.takenOver?.run === run.id &&
        record.stage.status !== 'done' && { takenOver: record.takenOver }),
      ...(record.project.paused && !(run && isOpen(run)) && { pipelinePaused: true as const }),
      way: wayOf(record.error),
      waits: spec.waits?.(record) ?? null,
      approves: approves(record),
    }
    return { ...common, ...spec.view(record) } as unknown as StageViews[K]
  }

  function emit(record: R, withinMs = 0): void {
    if (gone.has(record)) return
    const isKept = records.get(record.project.id) === record
    const paceMs = typeof spec.paceMs === 'function' ? spec.paceMs(record) : spec.paceMs
    const restMs = isKept && paceMs ? (shown.get(record) ?? 0) + paceMs - performance.now() : 0
    const waitMs = Math.max(withinMs, restMs)
    if (waitMs > 0 && pending.has(record)) return
    clearTimeout(pending.get(record))
    pending.delete(record)
    const show = () => {
      shown.set(record, performance.now())
      listener(viewOf(record))
    }
    if (waitMs <= 0) {
      show()
      return
    }
    const showLater = async () => {
      pending.delete(record)
      await loads.get(record.project.id)?.catch(() => {})
      if (records.get(record.project.id) === record) show()
    }
    pending.set(record, setTimeout(() => void showLater(), waitMs).unref())
  }

  // ── Stopping ───────────────────────────────────────────────────────────────────────────────────────────────────

  function drop(record: R): void {
    if (records.get(record.project.id) !== record) return
    spec.dropped?.(record)
    records.delete(record.project.id)
  }

  function forget(projectId: string): void {
    const record = records.get(projectId)
    if (record && isInUse(record)) leaving.add(record)
    else if (record) drop(record)
  }

  function abort(record: R, reason: string): void {
    record.controller?.abort(reason)
    for (const { controller } of record.beside.values()) controller.abort(reason)
  }

  async function halt(projectId: string): Promise<void> {
    const record = records.get(projectId)
    if (!record) return
    spec.dropped?.(record)
    abort(record, STOPPED)
    const longestMs = Math.max(LONGEST_STOP_MS, ...worksOf(record).map(({ windDownMs = 0 }) => windDownMs))
    await isIdle(record, longestMs, isInUse)
    drop(record)
  }

  const store: StageStore<K, R> = {
    recordOf,
    async use(projectId, operation, reload) {
      const found = await recordOf(projectId, reload)
      if (!found.ok) return found
      const record = found.data
      // Whatever it starts stays there, also when the user looks at another workspace meanwhile.
      return inWorkspace(record.workspaceId, () => operation(record))
    },
    change: (projectId, operation, reload) =>
      store.use(projectId, record => refusedNow(record, spec.busy) ?? operation(record), reload),
    async refresh(record) {
      const project = await getProject(record.project.id)
      if (!project.ok) return project
      const stage = stageOfKind(project.data.stages, spec.kind) ?? record.stage
      const [runs, artifacts] = await Promise.all([
        runsOf(project.data, stage),
        getArtifacts(record.project.id),
      ])
      Object.assign(record, { project: project.data, stage }, runs.ok && { runs: runs.data })
      if (artifacts.ok) spec.place(record, artifacts.data)
      await spec.refresh?.(record)
      return project
    },
    reply: record => ok(viewOf(record)),
    emit,
    rest(record) {
      if (leaving.has(record) && !isInUse(record)) {
        leaving.delete(record)
        drop(record)
      }
      emit(record)
    },
    async seeOwnCommits(record, fetches = true) {
      const phase = spec.phase?.(record)
      const target = record.checkout && (phase ? { ...targetOf(record), phase } : targetOf(record))
      record.ownCommits = target ? await ownWork(target, { fetches }).catch(() => record.ownCommits) : []
    },
    waits: record => spec.waits?.({ ...record, working: null, controller: null, held: false }) ?? null,
    approves,
    approvedFiles: async record => (await spec.approvedFiles?.(record)) ?? [],
    checkedCode: record => spec.checkedCode?.(record) ?? null,

    log(record, run, lines) {
      if (!lines.length) return
      boxOf(record).log(run.id, [...lines])
      written(record)
      for (const { text, ts } of lines) foldText(record, run, text, ts, ts)
    },
    post(record, fact) {
      boxOf(record).post(fact)
      written(record)
    },
    delivered: (record, signal) => boxOf(record).delivered(signal),
    async readOn(record, run) {
      const read = await getRunLogsAfter(run.id, record.read[run.id] ?? 0, spec.logs?.(record).only)
      if (read.ok) foldRead(record, run, read.data)
    },

    cancel: projectId => records.get(projectId)?.controller?.abort(STOPPED),
    driver: {
      state: (projectId, refresh) =>
        store.use(
          projectId,
          async record => {
            if (!isInUse(record) && spec.approves?.(record)) await store.seeOwnCommits(record, false)
            return store.reply(record)
          },
          refresh,
        ),
      peek(projectId) {
        const record = records.get(projectId)
        return record
          ? { ...viewOf(record), ...(spec.localLogs && { localLogs: spec.localLogs(record) }) }
          : null
      },
      halt,
      forget,
      settle: projectId =>
        inDrive(null, async () => {
          const settled = await store.use(projectId, async record => {
            await takeUpMerge(store, record)
            return ok(record.checkout && (await notHere(targetOf(record), spec.merges?.(record))))
          })
          return settled.ok ? settled.data : null
        }),
      ready: readyHere,
      running: (): WorkItem[] => [
        ...[...records.values()].flatMap(workOf),
        // What still comes to its end there has no run any more.
        ...[...gone].flatMap(workOf).map(work => ({ ...work, runId: undefined })),
      ],
      cancelAll() {
        for (const record of records.values()) abort(record, QUITTING)
      },
      leave(workspaceId) {
        if (!workspaceId) leaves++
        for (const record of [...records.values()]) {
          if (workspaceId && record.workspaceId !== workspaceId) continue
          gone.add(record)
          abort(record, QUITTING)
          drop(record)
        }
      },
      onState(hears) {
        listener = hears
      },
    },
  }
  return store
}

const worksOf = ({ working, beside }: StageRecord): Work[] => [
  ...(working ? [working] : []),
  ...[...beside.values()].map(({ work }) => work),
]

/** The main work has a run, or is about to. */
const workOf = (record: StageRecord): WorkItem[] =>
  worksOf(record)
    .filter(({ harmless }) => !harmless)
    .map(work => ({
      projectId: record.project.id,
      project: record.project.name,
      stage: record.stage.number,
      activity: work.whole ?? work.activity,
      windDownMs: work.windDownMs,
      ...(work === record.working && { runId: record.driving }),
      ...(record.workspaceId && { workspaceId: record.workspaceId }),
    }))
