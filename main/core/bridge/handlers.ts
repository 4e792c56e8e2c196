// The main process's side of the bridge: answering the screens and telling them things, with the compiler
// holding both sides to the same signatures.

import type { ShellWindow } from '../../shell/types'
import { shell } from '../shell'
import type { Asked, Form, Heard, Told } from './operations'

export type Answer<F extends Form> = ReturnType<F> | Promise<Awaited<ReturnType<F>>>

let askedYet = false
let uponFirst: (() => void)[] = []

/** Runs once a window has asked for anything. */
export function onFirstRequest(run: () => void): void {
  if (askedYet) run()
  else uponFirst.push(run)
}

function noteRequest(): void {
  if (askedYet) return
  askedYet = true
  for (const run of uponFirst) setImmediate(run)
  uponFirst = []
}

/**
 * Answers one channel, once for the whole process. The arguments come from a page that shows text written by
 * agents: their types are what the screens should send, not what is certain to arrive. An expected failure is a
 * `Result`; what is thrown is logged and fails this one call.
 */
export function handle<F extends Form>(
  channel: string & Asked<F>,
  answer: (from: ShellWindow, ...args: Parameters<F>) => Answer<F>,
): void {
  shell().bridge.handle(channel, logged(channel, answer))
}

/** Hears what the screens only say. */
export function listen<F extends Form>(
  channel: string & Told<F>,
  run: (from: ShellWindow, ...args: Parameters<F>) => void,
): void {
  const hear = logged(channel, run)
  shell().bridge.listen(channel, (from, ...args) => void hear(from, ...args).catch(() => {}))
}

const logged =
  <Args extends unknown[]>(channel: string, run: (from: ShellWindow, ...args: Args) => unknown) =>
  async (from: ShellWindow, ...args: never[]): Promise<unknown> => {
    noteRequest()
    try {
      return await run(from, ...(args as unknown as Args))
    } catch (error) {
      console.error(`[plovin] ${channel} failed:`, error)
      throw error
    }
  }

/** To every window. */
export const push = <F extends Form>(channel: string & Heard<F>, ...value: Parameters<F>): void =>
  shell().bridge.broadcast(channel, value[0])

/** To one window: what belongs to a request that it made, or to the window in front. */
export const pushTo = <F extends Form>(
  window: ShellWindow,
  channel: string & Heard<F>,
  ...value: Parameters<F>
): void => window.push(channel, value[0])
