// Asks before the application quits, or its last window closes, while a stage is working; stops the work in good
// order when the user wants it so; and keeps the computer awake meanwhile.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Cancel, Off, ShellWindow } from '../../shell/types'
import { OS } from '../platform'
import { liveChildren, signalChildren, stopProcesses } from '../process'
import { shell } from '../shell'
import { closeRunsForQuit, leaveRuns, save, trackRuns } from './interruptions'
import { describeWork, stopWork, type WorkItem, workInFlight } from './work'

const TRACK_MS = 1000
const AWAKE_MS = 5000
const WIND_DOWN_MS = 3000
const POLL_MS = 100
/** Between two stages that follow each other by themselves, nothing runs for a moment. */
const STILL_LOOKS = 15

const KEEP_WORKING = 0
const QUIT_ANYWAY = 1

let asking = false
let confirmed = false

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
    save()
  })
  setInterval(noteWork, TRACK_MS).unref()
  setInterval(keepAwake, AWAKE_MS).unref()
}

const isVisible = (window: ShellWindow) => window.isVisible()

const closingQuits = () => OS.family !== 'mac' && shell().windows.all().length <= 1

/** Whoever begins work or a run says so before: what isn't written down when the application dies goes on for ever. */
export function noteWork(): void {
  const work = workInFlight()
  trackRuns(work)
  holdWindows(work.length > 0 && !confirmed && closingQuits())
}

function holdWindows(held: boolean): void {
  for (const window of shell().windows.all()) window.holdsClose(held)
}

let release: Off | null = null

function keepAwake(): void {
  const working = workInFlight().length > 0
  if (working) {
    release ??= shell().power.keepAwake()
  } else {
    release?.()
    release = null
  }
}

function hold(event: Cancel, parent: ShellWindow | null): void {
  if (confirmed || (!asking && !workInFlight().length)) return
  event.preventDefault()
  if (asking) return
  asking = true
  void askToQuit(parent).then(answer => {
    asking = false
    if (answer === 'kept') return
    confirmed = true
    holdWindows(false)
    shell().app.quit()
  })
}

/** "none": nothing runs; "kept": the user goes on working; "quit": the work has been stopped. */
export async function askToQuit(parent: ShellWindow | null): Promise<'none' | 'kept' | 'quit'> {
  const work = workInFlight()
  if (!work.length) return 'none'
  // When the display is gone, nobody can be asked, nor go on working.
  const isGone = () => !shell().windows.all().length
  if (!(await confirmQuit(work, parent).catch(isGone))) return 'kept'
  await stopForQuit().catch(error => console.error('[plovin] Stopping the work:', error))
  return 'quit'
}

async function confirmQuit(work: WorkItem[], parent: ShellWindow | null): Promise<boolean> {
  const { app, dialogs } = shell()
  if (OS.family === 'mac') await app.focus()
  if (parent?.isMinimized()) await parent.bringForward()
  const over = new AbortController()
  let still = 0
  const look = setInterval(() => {
    still = workInFlight().length ? 0 : still + 1
    if (still === STILL_LOOKS) over.abort()
  }, TRACK_MS)
  try {
    const question = { ...quitQuestion(work), cancel: KEEP_WORKING, signal: over.signal }
    const answer = await dialogs.warn(question, parent)
    // Nothing has kept the application from ending any more, as its user wants it.
    return answer === QUIT_ANYWAY || over.signal.aborted
  } finally {
    clearInterval(look)
  }
}

export function quitQuestion(work: WorkItem[]) {
  const [message, them, stages] =
    work.length === 1
      ? ['A pipeline stage is still running', 'it', 'The stage shows']
      : [`${work.length} pipeline stages are still running`, 'them', 'The stages show']
  const list = work.map(item => `• ${describeWork(item)}`).join('\n')
  const detail = `${list}\n\nQuitting Plovin now stops ${them} and the step in progress is lost. ${stages} as interrupted when you open Plovin again, and you can resume or try again from there.`
  return { message, detail, buttons: ['Keep working', 'Quit anyway'] }
}

async function stopForQuit(): Promise<void> {
  await closeRunsForQuit(workInFlight())
  stopWork()
  await untilOver()
  await stopProcesses(liveChildren().map(child => child.pid))
  save()
}

/** When somebody else signs in, the work of the one before ends as if they had quit. */
export function leaveWork(): void {
  leaveRuns(workInFlight())
  stopWork()
}

/** Each piece of work has its own time to end in. The window stays, and shows what is still being done. */
async function untilOver(): Promise<void> {
  const since = performance.now()
  const isInTime = ({ windDownMs = 0 }: WorkItem) =>
    performance.now() - since < Math.max(windDownMs, WIND_DOWN_MS)
  while (workInFlight().some(isInTime)) await sleep(POLL_MS)
}
