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

  async function isCurrent(r: R): Promise<boolean> {
    if (r.workspaceId !== activeWorkspaceId()) return false
    const run = newestRun(r)
    // A line in the log, like a colleague's edit, is no activity of the project.
    const [project, checkout] = await Promise.all([
      getProject(r.project.id),
      findCheckout(r.project.id),
      run && store.readOn(r, run),
    ])
    // Reading it may have shown that a new iteration began.
    if (records.get(r.project.id) !== r) return false
    if (!project.ok || isInUse(r)) return true
    // Somebody has moved or deleted the folder. Whatever needs the repository next clones it.
    if (r.checkout && r.checkout.path !== checkout?.path) return false
    const isSameIteration = runsIteration(project.data, r.stage) === r.iteration
    return isSameIteration && !spec.isOutdated?.(r) && watched(project.data) === watched(r.project)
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
    const r = known ? Object.assign(known, loaded.data, spec.keep?.(known, loaded.data)) : loaded.data
    records.set(projectId, r)
    closeCutOff(r)
    spec.loaded?.(r)
    void takeUpMerge(store, r)
    return ok(r)
  }

  /** A run that this computer works on, while nothing here does. The work guard has closed it, unless it couldn't. */
  function closeCutOff(r: R): void {
    const newest = newestRun(r)
    if (!newest || !isOpen(newest) || newest.drive?.device !== device()) return
    void inDrive(driveMark(newest), () => close(store, r, newest, CUT_OFF))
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
    const r = { ...spec.blank(), ...base } as R
    spec.place(r, artifacts.data)
    const rest = await spec.load?.(r)
    if (rest && !rest.ok) return rest
    const read = await readLogs(r)
    if (!read.ok) return read
    // They are part of what is approved, whoever asks for the record first.
    if (spec.approves?.(r)) await store.seeOwnCommits(r, false)
    return ok(r)
  }

  // ── The log ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** By project: how often something was written down. */
  const posts = new Map<string, number>()
  const boxOf = ({ project, stage }: R) => outboxOf(project.id, stage.number)

  async function readLogs(r: R): Promise<Result<unknown>> {
    const { runs, only } = spec.logs?.(r) ?? { runs: r.runs }
    const logs = await Promise.all(runs.map(run => getRunLogsAfter(run.id, 0, only)))
    for (const [index, log] of logs.entries()) {
      if (!log.ok) return log
      foldRead(r, runs[index]!, log.data)
    }
    for (const { run, chunks } of boxOf(r).unsent()) {
      const known = runs.find(({ id }) => id === run)
      if (known) {
        for (const { text, ts } of chunks) foldText(r, known, text, ts, ts)
      }
    }
    return ok(null)
  }

  function foldRead(r: R, run: Run, lines: readonly RunLogLine[]): void {
    // Somebody else may have asked for the same lines meanwhile.
    const read = r.read[run.id] ?? 0
    for (const { seq, ts, text } of lines) {
      if (seq > read) foldText(r, run, text, `${run.number}-${seq}`, ts)
    }
    r.read[run.id] = Math.max(read, lines.at(-1)?.seq ?? 0)
  }

  function foldText(r: R, run: Run, text: string, id: string, at: string): void {
    const line = parseLine(text, id, run.number, at)
    if (!line || line.kind === 'git') return
    if (isStamp(at)) {
      // A line arrives twice when the first answer was lost.
      if (r.seen.has(at)) return
      r.seen.add(at)
    }
    spec.fold(r, line)
  }

  const written = ({ project }: R) => void posts.set(project.id, (posts.get(project.id) ?? 0) + 1)

  // ── Showing ────────────────────────────────────────────────────────────────────────────────────────────────────

  function approves(r: R): StageView['approves'] {
    const shown = spec.approves?.(r)
    if (!shown) return null
    const { ownCommits } = r
    const own = ownCommits.map(({ sha }) => sha)
    const pieces = JSON.stringify([r.project.id, spec.kind, shown.pieces, ...own])
    return {
      what: shown.what,
      mark: createHash('sha256').update(pieces).digest('hex').slice(0, 24),
      ...(own.length && { ownCommits }),
    }
  }

  function viewOf(r: R): StageViews[K] {
    const run = newestRun(r)
    const common: StageView = {
      projectId: r.project.id,
      // A run that has just begun is known before the project is read again.
      stage:
        run && isOpen(run) ? { ...r.stage, status: run.status === 'queued' ? 'queued' : 'running' } : r.stage,
      run,
      working: r.working,
      elsewhere: elsewhereOf(r),
      ...(run && r.takenOver?.run === run.id && r.stage.status !== 'done' && { takenOver: r.takenOver }),
      ...(r.project.paused && !(run && isOpen(run)) && { pipelinePaused: true as const }),
      way: wayOf(r.error),
      waits: spec.waits?.(r) ?? null,
      approves: approves(r),
    }
    return { ...common, ...spec.view(r) } as unknown as StageViews[K]
  }

  function emit(r: R, withinMs = 0): void {
    if (gone.has(r)) return
    const isKept = records.get(r.project.id) === r
    const paceMs = typeof spec.paceMs === 'function' ? spec.paceMs(r) : spec.paceMs
    const restMs = isKept && paceMs ? (shown.get(r) ?? 0) + paceMs - performance.now() : 0
    const waitMs = Math.max(withinMs, restMs)
    if (waitMs > 0 && pending.has(r)) return
    clearTimeout(pending.get(r))
    pending.delete(r)
    const show = () => {
      shown.set(r, performance.now())
      listener(viewOf(r))
    }
    if (waitMs <= 0) {
      show()
      return
    }
    const showLater = async () => {
      pending.delete(r)
      await loads.get(r.project.id)?.catch(() => {})
      if (records.get(r.project.id) === r) show()
    }
    pending.set(r, setTimeout(() => void showLater(), waitMs).unref())
  }

  // ── Stopping ───────────────────────────────────────────────────────────────────────────────────────────────────

  function drop(r: R): void {
    if (records.get(r.project.id) !== r) return
    spec.dropped?.(r)
    records.delete(r.project.id)
  }

  function forget(projectId: string): void {
    const r = records.get(projectId)
    if (r && isInUse(r)) leaving.add(r)
    else if (r) drop(r)
  }

  function abort(r: R, reason: string): void {
    r.controller?.abort(reason)
    for (const { controller } of r.beside.values()) controller.abort(reason)
  }

  async function halt(projectId: string): Promise<void> {
    const r = records.get(projectId)
    if (!r) return
    spec.dropped?.(r)
    abort(r, STOPPED)
    const longestMs = Math.max(LONGEST_STOP_MS, ...worksOf(r).map(({ windDownMs = 0 }) => windDownMs))
    await isIdle(r, longestMs, isInUse)
    drop(r)
  }

  const store: StageStore<K, R> = {
    recordOf,
    async use(projectId, operation, reload) {
      const found = await recordOf(projectId, reload)
      if (!found.ok) return found
      const r = found.data
      // Whatever it starts stays there, also when the user looks at another workspace meanwhile.
      return inWorkspace(r.workspaceId, () => operation(r))
    },
    change: (projectId, operation, reload) =>
      store.use(projectId, r => refusedNow(r, spec.busy) ?? operation(r), reload),
    async refresh(r) {
      const project = await getProject(r.project.id)
      if (!project.ok) return project
      const stage = stageOfKind(project.data.stages, spec.kind) ?? r.stage
      const [runs, artifacts] = await Promise.all([runsOf(project.data, stage), getArtifacts(r.project.id)])
      Object.assign(r, { project: project.data, stage }, runs.ok && { runs: runs.data })
      if (artifacts.ok) spec.place(r, artifacts.data)
      await spec.refresh?.(r)
      return project
    },
    reply: r => ok(viewOf(r)),
    emit,
    rest(r) {
      if (leaving.has(r) && !isInUse(r)) {
        leaving.delete(r)
        drop(r)
      }
      emit(r)
    },
    async seeOwnCommits(r, fetches = true) {
      const phase = spec.phase?.(r)
      const target = r.checkout && (phase ? { ...targetOf(r), phase } : targetOf(r))
      r.ownCommits = target ? await ownWork(target, { fetches }).catch(() => r.ownCommits) : []
    },
    waits: r => spec.waits?.({ ...r, working: null, controller: null, held: false }) ?? null,
    approves,
    approvedFiles: async r => (await spec.approvedFiles?.(r)) ?? [],
    checkedCode: r => spec.checkedCode?.(r) ?? null,

    log(r, run, lines) {
      if (!lines.length) return
      boxOf(r).log(run.id, [...lines])
      written(r)
      for (const { text, ts } of lines) foldText(r, run, text, ts, ts)
    },
    post(r, fact) {
      boxOf(r).post(fact)
      written(r)
    },
    delivered: (r, signal) => boxOf(r).delivered(signal),
    async readOn(r, run) {
      const read = await getRunLogsAfter(run.id, r.read[run.id] ?? 0, spec.logs?.(r).only)
      if (read.ok) foldRead(r, run, read.data)
    },

    cancel: projectId => records.get(projectId)?.controller?.abort(STOPPED),
    driver: {
      state: (projectId, refresh) =>
        store.use(
          projectId,
          async r => {
            if (!isInUse(r) && spec.approves?.(r)) await store.seeOwnCommits(r, false)
            return store.reply(r)
          },
          refresh,
        ),
      peek(projectId) {
        const r = records.get(projectId)
        return r ? { ...viewOf(r), ...(spec.localLogs && { localLogs: spec.localLogs(r) }) } : null
      },
      halt,
      forget,
      settle: projectId =>
        inDrive(null, async () => {
          const settled = await store.use(projectId, async r => {
            await takeUpMerge(store, r)
            return ok(r.checkout && (await notHere(targetOf(r), spec.merges?.(r))))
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
        for (const r of records.values()) abort(r, QUITTING)
      },
      leave(workspaceId) {
        if (!workspaceId) leaves++
        for (const r of [...records.values()]) {
          if (workspaceId && r.workspaceId !== workspaceId) continue
          gone.add(r)
          abort(r, QUITTING)
          drop(r)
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
const workOf = (r: StageRecord): WorkItem[] =>
  worksOf(r)
    .filter(({ harmless }) => !harmless)
    .map(work => ({
      projectId: r.project.id,
      project: r.project.name,
      stage: r.stage.number,
      activity: work.whole ?? work.activity,
      windDownMs: work.windDownMs,
      ...(work === r.working && { runId: r.driving }),
      ...(r.workspaceId && { workspaceId: r.workspaceId }),
    }))
