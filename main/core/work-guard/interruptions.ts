// Runs that were cut off, by a crash or by quitting: kept on disk while they are in flight, and closed as
// interrupted in the pipeline service, so that no screen shows a dead run as still running.

import { mkdirSync, rmSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  endLeftovers,
  isAlive,
  type LiveChild,
  listProcesses,
  liveChildren,
  onChildrenChange,
  type RunningProcess,
  stopProcesses,
} from '../process'
import { replaceFile } from '../replace-file'
import type { Result } from '../result'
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
  send(method: string, path: string, body?: unknown): Promise<Result<{ data: unknown }>>
  inWorkspace<T>(workspaceId: string | undefined, run: () => T): T
  activeWorkspaceId(): string | null | undefined
}

const ledger: InFlightLedger = {
  pid: process.pid,
  startedAt: '',
  quit: false,
  runs: [],
  children: [],
  pending: [],
}
let folder: string | null = null
let service: RunService | null = null
let scan: Promise<unknown> = Promise.resolve()
let saving: NodeJS.Timeout | undefined
let unsaved = false
/** The closing pass that runs, for those who wait for it: they go on after `GATE_MS`, whatever it does. */
let closing: Promise<void> | null = null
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
  const found = takeOver(userData, launchedAt)
  scan = found
  return found
}

async function takeOver(userData: string, launchedAt: number) {
  const ledgers = readLedgers(userData)
  const running = ledgers.length ? await listProcesses() : []
  const earlier = ledgers.filter(({ left }) => !left || !stillRuns(left, running))
  for (const { left } of earlier) if (left) takeOverRuns(left)
  const leftovers = earlier.flatMap(({ left }) => left?.children ?? [])
  save()
  onChildrenChange(saveSoon)
  setInterval(retry, RETRY_MS).unref()
  const files = earlier.map(({ file }) => file).filter(file => file !== ledgerFile(userData, process.pid))
  cleanUp(files, leftovers, launchedAt).catch(error =>
    console.error('[plovin] Cleaning up after an earlier start:', error),
  )
  return { pending: ledger.pending.length, stopped: leftovers.length }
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
    if (!ledger.pending.some(known => known.runId === run.runId)) ledger.pending.push(run)
  }
}

/** The earlier ledgers go last: should this process end before, the next one finds them again. */
async function cleanUp(files: string[], leftovers: LiveChild[], launchedAt: number): Promise<void> {
  if (service && ledger.pending.length) await closeInterruptedRuns()
  if (leftovers.length) {
    const running = await listProcesses()
    const ours = leftovers.filter(child => running.some(found => isLeftover(found, child, launchedAt)))
    await stopProcesses(ours.map(child => child.pid))
    // What they had started may have outlived them.
    for (const { mark } of leftovers) if (mark) await endLeftovers({ mark, pid: null, startedAt: launchedAt })
  }
  if (!unsaved) for (const file of files) rmSync(file, { force: true })
}

/** Not another program that was given the same number since. */
const isLeftover = (found: RunningProcess, child: LiveChild, launchedAt: number) =>
  found.pid === child.pid &&
  found.command.includes(child.command) &&
  sameStart(found, child.startedAt) &&
  found.startedAt <= Math.floor(launchedAt / 1000) * 1000

/** Lets reads of the pipeline service go out, once the runs left by an earlier process had their chance to be closed. */
export async function ready(): Promise<void> {
  await atMost(GATE_MS, scan)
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

function closeInterruptedRuns(): Promise<void> {
  closing ??= atMost(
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
    const outcome = await closeRun(run, run.cause)
    signedOut ||= outcome === 'signed_out'
    const forgotten = Date.now() - Date.parse(run.foundAt) > FORGET_AFTER_MS
    if (outcome === 'closed' || forgotten) ledger.pending = ledger.pending.filter(other => other !== run)
  }
  save()
  // Signed out, the first read after signing in tries again.
  nextTry = ledger.pending.length && !signedOut ? Date.now() + RETRY_MS : 0
}

async function closeRun(
  { runId, workspaceId }: RunInFlight,
  cause: InterruptedRun['cause'],
): Promise<'closed' | 'open' | 'signed_out'> {
  const { send, inWorkspace } = service!
  const path = `/runs/${encodeURIComponent(runId)}`
  return inWorkspace(workspaceId, async () => {
    const read = await send('GET', path)
    if (!read.ok) return read.error.code === 'unauthorized' ? 'signed_out' : 'open'
    const run = read.data.data as { status?: string; pauseMode?: string | null } | null
    if (run?.status !== 'running' || run.pauseMode) return 'closed'
    const error = { code: 'interrupted', message: REASONS[cause] }
    const closed = await send('PATCH', path, {
      status: 'failed',
      finishedAt: new Date().toISOString(),
      error,
    })
    return closed.ok || closed.error.code === 'conflict' ? 'closed' : 'open'
  })
}

/** Keeps the ledger in step with the runs in flight. After a confirmed quit it only shrinks, as they are closed. */
export function trackRuns(work: WorkItem[]): void {
  if (ledger.quit) return
  const known = new Map(ledger.runs.map(run => [run.runId, run]))
  const runs = new Map<string, RunInFlight>()
  for (const { runId, projectId, stage, workspaceId } of work) {
    if (!runId || runs.has(runId)) continue
    const since = new Date().toISOString()
    const workspace = workspaceId ?? service?.activeWorkspaceId() ?? undefined
    runs.set(runId, known.get(runId) ?? { runId, projectId, stage, since, workspaceId: workspace })
  }
  if (runs.size === known.size && [...runs.keys()].every(id => known.has(id))) return
  ledger.runs = [...runs.values()]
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
  await atMost(QUIT_CLOSING_MS, Promise.all(ledger.runs.map(close)))
  save()
}

function saveSoon(): void {
  saving ??= setTimeout(save, SAVE_DELAY_MS).unref()
}

export function save(): void {
  clearTimeout(saving)
  saving = undefined
  if (!folder) return
  ledger.children = liveChildren()
  const file = ledgerFile(folder, process.pid)
  const isEmpty = ![ledger.runs, ledger.children, ledger.pending].some(list => list.length)
  try {
    if (isEmpty) rmSync(file, { force: true })
    else {
      mkdirSync(folder, { recursive: true })
      replaceFile(file, JSON.stringify(ledger, null, 2))
    }
    unsaved = false
  } catch {
    unsaved = true
  }
}

/** Goes on when the work has ended or failed, or after this time; the work itself isn't stopped. */
async function atMost(ms: number, work: Promise<unknown>): Promise<void> {
  const waiting = new AbortController()
  await Promise.race([work, sleep(ms, undefined, { ref: false, signal: waiting.signal })]).catch(() => {})
  waiting.abort()
}
