// Asks before the application quits, or its last window closes, while a stage is working; stops the work in good
// order when the user wants it so; and keeps the computer awake meanwhile.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Cancel, Off, ShellWindow } from '../../shell/types'
import { OS } from '../platform'
import { liveChildren, signalChildren, stopProcesses } from '../process'
import { shell } from '../shell'
import { closeRunsForQuit, leaveRuns, saveLedger, trackRuns } from './interruptions'
import { describeWork, stopWork, type WorkItem, workInFlight } from './work'

const TRACK_MS = 1000
const AWAKE_MS = 5000
/** Every piece of work has at least so long to end in good order. */
const WIND_DOWN_MS = 3000
const POLL_MS = 100
/**
 * Only when nothing has run for so many looks, the work is over: between two stages that follow each other by themselves,
 * nothing runs for a moment.
 */
const IDLE_LOOKS = 15

const KEEP_WORKING = 0
const QUIT_ANYWAY = 1

/** The user is being asked, or the work is being stopped. */
let isAsking = false
/** Nothing holds up the application's end any more. */
let mayQuit = false

/** Must come before every other listener of "before-quit": those run only when the quit goes on. */
export function registerWorkGuard(): void {
  const { app, windows } = shell()
  app.on('before-quit', event => hold(event, windows.focused() ?? windows.all().find(isVisible) ?? null))
  windows.on('created', window => {
    window.on('close', event => {
      if (closingQuits()) hold(event, window)
    })
  })
  app.on('will-quit', () => {
    signalChildren()
    saveLedger()
  })
  setInterval(noteWork, TRACK_MS).unref()
  setInterval(keepAwake, AWAKE_MS).unref()
}

const isVisible = (window: ShellWindow) => window.isVisible()

const closingQuits = () => OS.family !== 'mac' && shell().windows.all().length <= 1

/**
 * Writes down what is being worked on. Call it before work or a run begins: a run that isn't written down when the application
 * dies would count as running for ever.
 */
export function noteWork(): void {
  const work = workInFlight()
  trackRuns(work)
  holdWindows(work.length > 0 && !mayQuit && closingQuits())
}

function holdWindows(isHeld: boolean): void {
  for (const window of shell().windows.all()) window.holdsClose(isHeld)
}

/** Lets the computer sleep again. Null: nothing keeps it awake. */
let letSleep: Off | null = null

function keepAwake(): void {
  const isWorking = workInFlight().length > 0
  if (isWorking) {
    letSleep ??= shell().power.keepAwake()
  } else {
    letSleep?.()
    letSleep = null
  }
}

/** Keeps the application open while a stage works, and asks the user. If they agree, it quits after all. */
function hold(event: Cancel, parent: ShellWindow | null): void {
  if (mayQuit || (!isAsking && !workInFlight().length)) return
  event.preventDefault()
  if (isAsking) return
  isAsking = true
  void askToQuit(parent).then(answer => {
    isAsking = false
    if (answer === 'kept') return
    mayQuit = true
    holdWindows(false)
    shell().app.quit()
  })
}

/** "none": nothing runs; "kept": the user goes on working; "quit": the work has been stopped. */
export async function askToQuit(parent: ShellWindow | null): Promise<'none' | 'kept' | 'quit'> {
  const work = workInFlight()
  if (!work.length) return 'none'
  // When the display is gone, nobody can be asked, nor go on working.
  const hasNoWindow = () => !shell().windows.all().length
  const isConfirmed = await confirmQuit(work, parent).catch(hasNoWindow)
  if (!isConfirmed) return 'kept'
  await stopForQuit().catch(error => console.error('[plovin] Stopping the work:', error))
  return 'quit'
}

async function confirmQuit(work: WorkItem[], parent: ShellWindow | null): Promise<boolean> {
  const { app, dialogs } = shell()
  if (OS.family === 'mac') await app.focus()
  if (parent?.isMinimized()) await parent.bringForward()

  // When the work ends by itself, the question is taken back.
  const workIsOver = new AbortController()
  let idleLooks = 0
  const watching = setInterval(() => {
    idleLooks = workInFlight().length ? 0 : idleLooks + 1
    if (idleLooks === IDLE_LOOKS) workIsOver.abort()
  }, TRACK_MS)
  try {
    const question = { ...quitQuestion(work), cancel: KEEP_WORKING, signal: workIsOver.signal }
    const answer = await dialogs.warn(question, parent)
    // Without work, nothing keeps the application from ending any more, as its user wants it.
    return answer === QUIT_ANYWAY || workIsOver.signal.aborted
  } finally {
    clearInterval(watching)
  }
}

export function quitQuestion(work: WorkItem[]) {
  const isOne = work.length === 1
  const message = isOne
    ? 'A pipeline stage is still running'
    : `${work.length} pipeline stages are still running`
  const list = work.map(item => `• ${describeWork(item)}`).join('\n')
  const whatIsLost = `Quitting Plovin now stops ${isOne ? 'it' : 'them'} and the step in progress is lost.`
  const whatComesNext = `${isOne ? 'The stage shows' : 'The stages show'} as interrupted when you open Plovin again, and you can resume or try again from there.`
  return {
    message,
    detail: `${list}\n\n${whatIsLost} ${whatComesNext}`,
    buttons: ['Keep working', 'Quit anyway'],
  }
}

async function stopForQuit(): Promise<void> {
  await closeRunsForQuit(workInFlight())
  stopWork()
  await untilWorkEnds()
  await stopProcesses(liveChildren().map(child => child.pid))
  saveLedger()
}

/** When somebody else signs in, the work of the one before ends as if they had quit. */
export function leaveWork(): void {
  leaveRuns(workInFlight())
  stopWork()
}

/** Waits for each piece of work as long as it may take. The window stays, and shows what is still being done. */
async function untilWorkEnds(): Promise<void> {
  const stoppedAt = performance.now()
  const mayTakeLonger = ({ windDownMs = 0 }: WorkItem) =>
    performance.now() - stoppedAt < Math.max(windDownMs, WIND_DOWN_MS)
  while (workInFlight().some(mayTakeLonger)) await sleep(POLL_MS)
}
