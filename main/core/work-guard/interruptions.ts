// Runs that were cut off, by a crash or by quitting: kept on disk while they are in flight, and closed as
// interrupted in the pipeline service, so that no screen shows a dead run as still running.

import { mkdirSync, rmSync } from 'node:fs'
import { flushSoon, replaceFile } from '../../../common/node/replace-file'
import { TAKEN_OVER } from '../../../common/refusals'
import type { RunStatus } from '../../../common/runs'
import { device } from '../device'
import {
  endLeftovers,
  isAlive,
  type LiveChild,
  listProcesses,
  liveChildren,
  OWN_MARKS,
  onChildrenChange,
  stopProcesses,
} from '../process'
import type { RunningProcess } from '../process/records'
import type { Result } from '../result'
import { inTime } from '../time-limit'
import { type InFlightLedger, type InterruptedRun, ledgerFile, type RunInFlight, readLedgers } from './ledger'
import type { WorkItem } from './work'

const SAVE_DELAY_MS = 200
const RETRY_MS = 15_000
const GATE_MS = 8000
const QUIT_CLOSING_MS = 4000
const FORGET_AFTER_MS = 7 * 24 * 60 * 60_000
/** How far a start time that the system gives may lie from the one written down. */
const SAME_START_MS = 15_000

const REASONS: Record<InterruptedRun['cause'], string> = {
  quit: 'Interrupted: Plovin was quit while this stage was running.',
  crash: 'Interrupted: Plovin closed unexpectedly while this stage was running.',
}

/** What the guard needs of the pipeline service and the workspaces, which build on this folder. */
export interface RunService {
  /** One exchange with the service, which must not wait for `ready`. */
  send(
    method: string,
    path: string,
    body?: unknown,
    headers?: Record<string, string>,
  ): Promise<Result<{ data: unknown }>>
  inWorkspace<T>(workspaceId: string | undefined, run: () => T): T
  activeWorkspaceId(): string | null | undefined
  /** How the run has ended may be written down here, while the service hasn't heard it yet. It hears it now, if it can. */
  tellEnd(run: RunInFlight): Promise<'told' | 'open' | 'signed_out'>
}

const ledger: InFlightLedger = {
  pid: process.pid,
  startedAt: '',
  marks: OWN_MARKS,
  quit: false,
  runs: [],
  children: [],
  pending: [],
}
let folder: string | null = null
let service: RunService | null = null
/** Until it is known what earlier processes have left behind, and none of their programs works any more. */
let scan: Promise<unknown> = Promise.resolve()
let saving: NodeJS.Timeout | undefined
let unsaved = false
/** The closing pass that runs, for those who wait for it: they go on after `GATE_MS`, whatever it does. */
let closing: Promise<unknown> | null = null
let nextTry = 0

/**
 * Takes over what earlier processes left behind: gives how many runs are still to be closed and how many child
 * processes were found, and sees to both in the background. Without a service the runs stay pending.
 */
export function initInterruptions(
  userData: string,
  runs: RunService | null = null,
  launchedAt = Date.now() - 1000 * process.uptime(),
): Promise<{ pending: number; stopped: number }> {
  folder = userData
  service = runs
  ledger.startedAt = new Date(launchedAt).toISOString()
  const found = takeOver(userData)
  // Nobody may begin to work beside a program that an earlier process has left behind.
  scan = found
    .then(({ earlier }) => endPrograms(earlier, launchedAt))
    .catch(error => console.error('[plovin] Ending what an earlier start has left behind:', error))
  void scan.then(async () => cleanUp((await found).files)).catch(() => {})
  return found.then(({ earlier }) => ({
    pending: ledger.pending.length,
    stopped: earlier.flatMap(({ children }) => children).length,
  }))
}

async function takeOver(userData: string) {
  const ledgers = readLedgers(userData)
  const running = ledgers.length ? await listProcesses() : []
  const earlier = ledgers.filter(({ left }) => !left || !stillRuns(left, running))
  for (const { left } of earlier) {
    if (left) takeOverRuns(left)
  }
  save()
  onChildrenChange(saveSoon)
  setInterval(retry, RETRY_MS).unref()
  return {
    earlier: earlier.flatMap(({ left }) => left ?? []),
    files: earlier.map(({ file }) => file).filter(file => file !== ledgerFile(userData, process.pid)),
  }
}

/** A ledger with our own number is that of an earlier process too: we have written none yet. */
function stillRuns({ pid, startedAt }: InFlightLedger, running: RunningProcess[]): boolean {
  if (pid === process.pid) return false
  const found = running.find(other => other.pid === pid)
  return found ? sameStart(found, startedAt) : !running.length && isAlive(pid)
}

const sameStart = (found: RunningProcess, startedAt: string) =>
  Math.abs(found.startedAt - Date.parse(startedAt)) <= SAME_START_MS

function takeOverRuns({ quit, runs, pending }: InFlightLedger): void {
  const foundAt = new Date().toISOString()
  const cause = quit ? 'quit' : 'crash'
  for (const run of [...runs.map(run => ({ ...run, cause, foundAt }) as const), ...pending]) {
    if (!ledger.pending.some(known => isSameStage(known, run) && known.runId === run.runId)) {
      ledger.pending.push(run)
    }
  }
}

const isSameStage = (one: RunInFlight, other: RunInFlight) =>
  one.projectId === other.projectId && one.stage === other.stage

async function endPrograms(earlier: InFlightLedger[], launchedAt: number): Promise<void> {
  if (!earlier.length) return
  const children = earlier.flatMap(({ children }) => children)
  const running = children.length ? await listProcesses() : []
  const ours = children.filter(child => running.some(found => isLeftover(found, child, launchedAt)))
  await stopProcesses(ours.map(({ pid }) => pid))
  // What they had started may have outlived them, and what had only just been started isn't on the list.
  for (const { marks } of earlier) {
    if (marks) await endLeftovers({ mark: marks, pid: null, startedAt: launchedAt })
  }
}

/** The earlier ledgers go last: should this process end before, the next one finds them again. */
async function cleanUp(files: string[]): Promise<void> {
  if (service && ledger.pending.length) await closeInterruptedRuns()
  if (!unsaved) {
    for (const file of files) rmSync(file, { force: true })
  }
}

/** Not another program that was given the same number since. */
const isLeftover = (found: RunningProcess, child: LiveChild, launchedAt: number) =>
  found.pid === child.pid &&
  found.command.includes(child.command) &&
  sameStart(found, child.startedAt) &&
  found.startedAt <= Math.floor(launchedAt / 1000) * 1000

/** Lets reads of the pipeline service go out, once the runs left by an earlier process had their chance to be closed. */
export async function ready(): Promise<void> {
  await inTime(GATE_MS, scan)
  if (closing || isDue()) await closeInterruptedRuns()
}

/** Another user may be allowed to close what the last one wasn't. */
export function sessionChanged(): void {
  nextTry = 0
}

const isDue = () => service !== null && ledger.pending.length > 0 && Date.now() >= nextTry

function retry(): void {
  if (unsaved) save()
  if (!closing && isDue()) void closeInterruptedRuns()
}

function closeInterruptedRuns(): Promise<unknown> {
  closing ??= inTime(
    GATE_MS,
    closePending().finally(() => {
      closing = null
    }),
  )
  return closing
}

async function closePending(): Promise<void> {
  let signedOut = false
  for (const run of [...ledger.pending]) {
    const outcome = await closeRun(run, run.cause, () => ledger.runs.some(now => isSameStage(now, run)))
    signedOut ||= outcome === 'signed_out'
    const forgotten = Date.now() - Date.parse(run.foundAt) > FORGET_AFTER_MS
    if (outcome === 'closed' || forgotten) ledger.pending = ledger.pending.filter(other => other !== run)
  }
  save()
  // Signed out, the first read after signing in tries again.
  nextTry = ledger.pending.length && !signedOut ? Date.now() + RETRY_MS : 0
}

interface FoundRun {
  id: string
  status: RunStatus
  pauseMode?: string | null
  /** An older service can't tell who works on a run. */
  drive?: { number: number; device: string } | null
}

/** `isUnderWay`: this process works on the stage by now, perhaps in the very same run. */
async function closeRun(
  run: RunInFlight,
  cause: InterruptedRun['cause'],
  isUnderWay = () => false,
): Promise<'closed' | 'open' | 'signed_out'> {
  const { send, inWorkspace, tellEnd } = service!
  const { runId, projectId, stage, workspaceId } = run
  const path = (id: string) => `/runs/${encodeURIComponent(id)}`
  return inWorkspace(workspaceId, async () => {
    const told = await tellEnd(run)
    if (told !== 'told') return told
    const read = await send(
      'GET',
      runId ? path(runId) : `/projects/${encodeURIComponent(projectId)}/stages/${stage}/runs?limit=1`,
    )
    if (!read.ok) return read.error.code === 'unauthorized' ? 'signed_out' : 'open'
    const [found] = [read.data.data].flat() as (FoundRun | undefined)[]
    if (!found || !isCutOff(found, runId)) return 'closed'
    if (isUnderWay()) return 'open'
    const error = { code: 'interrupted', message: REASONS[cause] }
    const closed = await send(
      'PATCH',
      path(found.id),
      { status: 'failed', finishedAt: new Date().toISOString(), error },
      // Whoever takes the run over in this moment keeps it.
      found.drive ? { 'x-drive': `${found.id}:${found.drive.number}` } : {},
    )
    return closed.ok || ['conflict', TAKEN_OVER].includes(closed.error.code) ? 'closed' : 'open'
  })
}

/** What another computer works on is alive, whoever has begun it, and what nobody works on waits for a person. */
function isCutOff({ status, pauseMode, drive }: FoundRun, noted: string | null): boolean {
  if (pauseMode) return false
  if (drive === undefined) return noted !== null && status === 'running'
  return drive?.device === device() && (status === 'running' || status === 'queued')
}

/** Keeps the ledger in step with the runs in flight. After a confirmed quit it only shrinks, as they are closed. */
export function trackRuns(work: WorkItem[]): void {
  if (ledger.quit) return
  const runs = work.flatMap(({ runId, projectId, stage, workspaceId }): RunInFlight[] => {
    if (runId === undefined) return []
    const run = { runId, projectId, stage, since: new Date().toISOString() }
    const known = ledger.runs.find(other => isSameStage(other, run) && other.runId === runId)
    return [known ?? { ...run, workspaceId: workspaceId ?? service?.activeWorkspaceId() ?? undefined }]
  })
  if (runs.length === ledger.runs.length && runs.every(run => ledger.runs.includes(run))) return
  ledger.runs = runs
  save()
}

/** Somebody else uses this computer now. The runs of the one before are closed as soon as anybody is let. */
export function leaveRuns(work: WorkItem[]): void {
  trackRuns(work)
  takeOverRuns({ ...ledger, quit: true, pending: [] })
  ledger.runs = []
  nextTry = 0
  save()
}

/** What can't be closed in time stays in the ledger for the next start. */
export async function closeRunsForQuit(work: WorkItem[]): Promise<void> {
  trackRuns(work)
  ledger.quit = true
  save()
  if (!service) return
  const close = async (run: RunInFlight) => {
    if ((await closeRun(run, 'quit')) === 'closed') ledger.runs = ledger.runs.filter(other => other !== run)
  }
  await inTime(QUIT_CLOSING_MS, Promise.all(ledger.runs.map(close)))
  save()
}

function saveSoon(): void {
  saving ??= setTimeout(save, SAVE_DELAY_MS).unref()
}

export function save(): void {
  clearTimeout(saving)
  saving = undefined
  if (!folder) return
  // A program that was just ended may not have been heard of yet.
  ledger.children = liveChildren().filter(({ pid }) => isAlive(pid))
  const file = ledgerFile(folder, process.pid)
  const isEmpty = ![ledger.runs, ledger.children, ledger.pending].some(list => list.length)
  try {
    if (isEmpty) {
      rmSync(file, { force: true })
    } else {
      mkdirSync(folder, { recursive: true })
      replaceFile(file, JSON.stringify(ledger, null, 2), { flush: false })
      flushSoon(file)
    }
    unsaved = false
  } catch {
    unsaved = true
  }
}
