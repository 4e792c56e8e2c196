// Starts the browser's program, and tells why it has ended.

import { type ChildProcess, spawn } from 'node:child_process'
import { type BrowserCommand, browserArguments, windowArguments } from './command'
import { type Connection, connect } from './connection'
import type { Crash, WindowSize } from './page'

export interface RunningBrowser {
  child: ChildProcess
  connection: Connection
  command: BrowserCommand
  /** Resolves once the program has ended. */
  exited: Promise<Crash>
  /** The application has told it to end. */
  isLeaving: boolean
}

const NO_DISPLAY =
  'There is no display to open the window on. Start Plovin Arbenza from a desktop, or under "xvfb-run -a".'

/** What the browser says last where the display is gone, or belongs to another user. */
const DISPLAY_REFUSED = /platform failed to initialize|failed to initialize wayland/i

/** No window can open any more, however often it is tried. */
export class ClosedDisplay extends Error {
  constructor() {
    const display = process.env.WAYLAND_DISPLAY || process.env.DISPLAY
    super(
      `The display ${display} can’t be opened. Start Plovin Arbenza from a desktop of your own, or under "xvfb-run -a".`,
    )
  }
}

export function requireDisplay(): void {
  const hasDisplay = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
  if (!hasDisplay) throw new Error(NO_DISPLAY)
}

export function launchBrowser(command: BrowserCommand): RunningBrowser {
  const child = spawn(command.program, browserArguments(command), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // On Linux, what a window shows before the browser draws anything comes from the desktop's theme, which may be light.
    env: { ...process.env, GTK_THEME: 'Adwaita:dark' },
    // Ctrl+C in a terminal is for us: the browser must not close its windows before anybody was asked.
    detached: process.platform !== 'win32',
  })
  const [, , , input, output] = child.stdio
  const connection = connect(input as never, output as never)
  return { child, connection, command, exited: endOf(child), isLeaving: false }
}

function endOf(child: ChildProcess): Promise<Crash> {
  let complaints = ''
  child.stderr?.on('data', (text: Buffer) => {
    complaints = `${complaints}${text}`.slice(-2000)
  })
  return new Promise(resolve => {
    child.once('error', error => resolve({ reason: error.message, code: null }))
    child.once('exit', (code, signal) => {
      const lines = complaints.trim().split('\n')
      // Where there is no message bus, the browser complains about that too, after what matters.
      const complaint = lines.find(line => DISPLAY_REFUSED.test(line)) ?? lines.at(-1)
      resolve({ reason: signal ?? (complaint || 'it didn’t say why'), code })
    })
  })
}

/** Rejects when the browser ends, which then has shown no window. */
export async function failWithoutWindow({ exited, command }: RunningBrowser): Promise<never> {
  const { reason } = await exited
  if (DISPLAY_REFUSED.test(reason)) throw new ClosedDisplay()
  throw new Error(`${command.program} ended before it showed a window: ${reason}`)
}

/** The browser draws its plain application window only for a start of its program, so it is started once more. */
export async function openAnotherWindow(
  browser: RunningBrowser,
  address: string,
  size: WindowSize,
): Promise<void> {
  const { command, connection } = browser
  if (command.headless) {
    await connection.send('Target.createTarget', { url: address, newWindow: true })
    return
  }

  const { width, height } = size
  const helper = spawn(command.program, windowArguments({ ...command, page: address, width, height }), {
    stdio: 'ignore',
  })
  helper.once('error', () => {})
  // Were the running browser to end right now, the helper would become a browser that nobody controls.
  void browser.exited.then(() => helper.kill())
}
