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
/** Nobody waits longer than this for the runs of earlier processes to be closed. */
const GATE_MS = 8000
/** Closing the runs may hold up quitting for so long. */
const QUIT_CLOSING_MS = 4000
/** A run that couldn't be closed for so long is given up. */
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
  /**
   * Tells the service how the run has ended, in case that is only written down on this computer. "told": there is nothing more
   * to tell. "open": the service can't be reached.
   */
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
/** Where the ledgers are. Null until `initInterruptions`. */
let folder: string | null = null
let service: RunService | null = null
/** Settles when it is known what earlier processes have left behind, and none of their programs works any more. */
let scan: Promise<unknown> = Promise.resolve()
let saveTimer: NodeJS.Timeout | undefined
/** The last attempt to write the ledger has failed. */
let isUnsaved = false
/** Settles when the pending runs are closed, or after `GATE_MS`, whatever is done by then. Null: nobody closes them now. */
let closing: Promise<unknown> | null = null
/** When the pending runs may be tried again, in ms. */
let nextTryAt = 0

/**
 * Takes over what earlier processes left behind. It answers how many runs are still to be closed, and how many child processes
 * were written down; both are dealt with in the background. Without a service the runs stay pending.
 */
export function initInterruptions(
  userData: string,
  runs: RunService | null = null,
  launchedAt = Date.now() - 1000 * process.uptime(),
): Promise<{ pending: number; stopped: number }> {
  folder = userData
  service = runs
  ledger.startedAt = new Date(launchedAt).toISOString()
  const takenOver = takeOver(userData)
  // Nobody may begin to work beside a program that an earlier process has left behind.
  scan = takenOver
    .then(({ ledgers }) => endPrograms(ledgers, launchedAt))
    .catch(error => console.error('[plovin] Ending what an earlier start has left behind:', error))
  void scan.then(async () => cleanUp((await takenOver).files)).catch(() => {})
  return takenOver.then(({ ledgers }) => ({
    pending: ledger.pending.length,
    stopped: ledgers.flatMap(({ children }) => children).length,
  }))
}

/** Takes over the runs of all processes that have ended. Answers their ledgers, and the files that can go afterwards. */
async function takeOver(userData: string): Promise<{ ledgers: InFlightLedger[]; files: string[] }> {
  const found = readLedgers(userData)
  const running = found.length ? await listProcesses() : []
  const ofEnded = found.filter(({ ledger }) => !ledger || !stillRuns(ledger, running))
  const ledgers = ofEnded.flatMap(({ ledger }) => ledger ?? [])
  ledgers.forEach(takeOverRuns)

  saveLedger()
  onChildrenChange(saveSoon)
  setInterval(retry, RETRY_MS).unref()
  const ownFile = ledgerFile(userData, process.pid)
  return { ledgers, files: ofEnded.map(({ file }) => file).filter(file => file !== ownFile) }
}

/**
 * Whether the process runs that has written the ledger. One with our own number is an earlier one: we have written none yet.
 */
function stillRuns({ pid, startedAt }: InFlightLedger, running: RunningProcess[]): boolean {
  if (pid === process.pid) return false
  // Some systems don't tell which processes run. Then the number alone has to do.
  if (!running.length) return isAlive(pid)
  const samePid = running.find(other => other.pid === pid)
  return samePid !== undefined && hasSameStart(samePid, startedAt)
}

const hasSameStart = (running: RunningProcess, startedAt: string) =>
  Math.abs(running.startedAt - Date.parse(startedAt)) <= SAME_START_MS

function takeOverRuns({ quit, runs, pending }: InFlightLedger): void {
  const foundAt = new Date().toISOString()
  const cause = quit ? 'quit' : 'crash'
  const interrupted = runs.map((run): InterruptedRun => ({ ...run, cause, foundAt }))
  for (const run of [...interrupted, ...pending]) {
    const isPending = ledger.pending.some(other => isSameStage(other, run) && other.runId === run.runId)
    if (!isPending) ledger.pending.push(run)
  }
}

const isSameStage = (one: RunInFlight, other: RunInFlight) =>
  one.projectId === other.projectId && one.stage === other.stage

/** Ends the programs that ended processes of the application have left running. */
async function endPrograms(ledgers: InFlightLedger[], launchedAt: number): Promise<void> {
  if (!ledgers.length) return
  const children = ledgers.flatMap(({ children }) => children)
  const running = children.length ? await listProcesses() : []
  const leftovers = children.filter(child =>
    running.some(candidate => isLeftover(candidate, child, launchedAt)),
  )
  await stopProcesses(leftovers.map(({ pid }) => pid))
  // What they had started may have outlived them, and what had only just been started isn't on the list. All of it is found by its
  // mark, a variable in its environment.
  for (const { marks } of ledgers) {
    if (marks) await endLeftovers({ mark: marks, pid: null, startedAt: launchedAt })
  }
}

/** The earlier ledgers go last: should this process end before, the next one finds them again. */
async function cleanUp(files: string[]): Promise<void> {
  if (service && ledger.pending.length) await closeInterruptedRuns()
  if (!isUnsaved) {
    for (const file of files) rmSync(file, { force: true })
  }
}

/**
 * Whether the running process is that child, and not another program that was given the same number since. What has started in the
 * same second as this application, or later, may be its own.
 */
const isLeftover = (running: RunningProcess, child: LiveChild, launchedAt: number) =>
  running.pid === child.pid &&
  running.command.includes(child.command) &&
  hasSameStart(running, child.startedAt) &&
  running.startedAt <= Math.floor(launchedAt / 1000) * 1000

/** Lets reads of the pipeline service go out, once the runs left by an earlier process had their chance to be closed. */
export async function ready(): Promise<void> {
  await inTime(GATE_MS, scan)
  if (closing || isDue()) await closeInterruptedRuns()
}

/** Another user may be allowed to close what the last one wasn't. */
export function sessionChanged(): void {
  nextTryAt = 0
}

const isDue = () => service !== null && ledger.pending.length > 0 && Date.now() >= nextTryAt

function retry(): void {
  if (isUnsaved) saveLedger()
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
  let isSignedOut = false
  for (const run of [...ledger.pending]) {
    const isUnderWay = () => ledger.runs.some(other => isSameStage(other, run))
    const outcome = await closeRun(run, run.cause, isUnderWay)
    if (outcome === 'signed_out') isSignedOut = true
    const isTooOld = Date.now() - Date.parse(run.foundAt) > FORGET_AFTER_MS
    if (outcome === 'closed' || isTooOld) ledger.pending = ledger.pending.filter(other => other !== run)
  }
  saveLedger()
  // When nobody is signed in, the first read after signing in tries again.
  nextTryAt = ledger.pending.length && !isSignedOut ? Date.now() + RETRY_MS : 0
}

/** A run as the service answers it. */
interface ServiceRun {
  id: string
  status: RunStatus
  pauseMode?: string | null
  /** The computer that works on it. Null: none does. */
  drive: { number: number; device: string } | null
}

/**
 * Tells the service that the run has failed, unless somebody works on it. `isUnderWay`: this process works on the stage by now,
 * perhaps in the very same run.
 */
async function closeRun(
  run: RunInFlight,
  cause: InterruptedRun['cause'],
  isUnderWay = () => false,
): Promise<'closed' | 'open' | 'signed_out'> {
  const { send, inWorkspace, tellEnd } = service!
  const { runId, projectId, stage, workspaceId } = run
  const pathOf = (id: string) => `/runs/${encodeURIComponent(id)}`
  const newestRunPath = `/projects/${encodeURIComponent(projectId)}/stages/${stage}/runs?limit=1`
  return inWorkspace(workspaceId, async () => {
    const outcome = await tellEnd(run)
    if (outcome !== 'told') return outcome

    const answer = await send('GET', runId ? pathOf(runId) : newestRunPath)
    if (!answer.ok) return answer.error.code === 'unauthorized' ? 'signed_out' : 'open'
    const [serviceRun] = [answer.data.data].flat() as (ServiceRun | undefined)[]
    if (!serviceRun || !isCutOff(serviceRun)) return 'closed'
    if (isUnderWay()) return 'open'

    const { id, drive } = serviceRun
    const error = { code: 'interrupted', message: REASONS[cause] }
    const closed = await send(
      'PATCH',
      pathOf(id),
      { status: 'failed', finishedAt: new Date().toISOString(), error },
      // Whoever takes the run over in this moment keeps it.
      drive ? { 'x-drive': `${id}:${drive.number}` } : {},
    )
    return closed.ok || ['conflict', TAKEN_OVER].includes(closed.error.code) ? 'closed' : 'open'
  })
}

/**
 * Whether nobody works on the run, although it counts as running. What another computer works on is alive, whoever has begun
 * it, and what nobody has claimed waits for a person.
 */
function isCutOff({ status, pauseMode, drive }: ServiceRun): boolean {
  if (pauseMode) return false
  return drive?.device === device() && (status === 'running' || status === 'queued')
}

/** Keeps the ledger in step with the runs in flight. After a confirmed quit it only shrinks, as they are closed. */
export function trackRuns(work: WorkItem[]): void {
  if (ledger.quit) return
  const runs = work.flatMap(({ runId, projectId, stage, workspaceId }): RunInFlight[] => {
    if (runId === undefined) return []
    const run = { runId, projectId, stage, since: new Date().toISOString() }
    const notedRun = ledger.runs.find(other => isSameStage(other, run) && other.runId === runId)
    return [notedRun ?? { ...run, workspaceId: workspaceId ?? service?.activeWorkspaceId() ?? undefined }]
  })
  const isUnchanged = runs.length === ledger.runs.length && runs.every(run => ledger.runs.includes(run))
  if (isUnchanged) return
  ledger.runs = runs
  saveLedger()
}

/** When somebody else signs in: the runs of the user before are closed as soon as the service lets anybody do so. */
export function leaveRuns(work: WorkItem[]): void {
  trackRuns(work)
  takeOverRuns({ ...ledger, quit: true, pending: [] })
  ledger.runs = []
  nextTryAt = 0
  saveLedger()
}

/** Closes the runs before the application ends. Those that can't be closed in time stay in the ledger for the next start. */
export async function closeRunsForQuit(work: WorkItem[]): Promise<void> {
  trackRuns(work)
  ledger.quit = true
  saveLedger()
  if (!service) return
  const close = async (run: RunInFlight) => {
    const outcome = await closeRun(run, 'quit')
    if (outcome === 'closed') ledger.runs = ledger.runs.filter(other => other !== run)
  }
  await inTime(QUIT_CLOSING_MS, Promise.all(ledger.runs.map(close)))
  saveLedger()
}

function saveSoon(): void {
  saveTimer ??= setTimeout(saveLedger, SAVE_DELAY_MS).unref()
}

/** Writes down which runs and programs are under way, so that the next start can deal with what this one leaves behind. */
export function saveLedger(): void {
  clearTimeout(saveTimer)
  saveTimer = undefined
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
    isUnsaved = false
  } catch {
    isUnsaved = true
  }
}
