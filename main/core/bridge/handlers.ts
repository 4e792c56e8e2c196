// The main process's side of the bridge: answering the screens and telling them things, with the compiler
// holding both sides to the same signatures.

import type { ShellWindow } from '../../shell/types'
import { shell } from '../shell'
import type { Asked, Form, Heard, Told } from './operations'

export type Answer<F extends Form> = ReturnType<F> | Promise<Awaited<ReturnType<F>>>

let hasHadRequest = false
let firstRequestListeners: (() => void)[] = []

/** Runs once a window has asked for anything: at once when that was before. */
export function onFirstRequest(run: () => void): void {
  if (hasHadRequest) run()
  else firstRequestListeners.push(run)
}

function noteRequest(): void {
  if (hasHadRequest) return
  hasHadRequest = true
  for (const run of firstRequestListeners) setImmediate(run)
  firstRequestListeners = []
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
  shell().bridge.handle(channel, withLog(channel, answer))
}

/** Hears messages of the screens that expect no answer. */
export function listen<F extends Form>(
  channel: string & Told<F>,
  run: (from: ShellWindow, ...args: Parameters<F>) => void,
): void {
  const hear = withLog(channel, run)
  shell().bridge.listen(channel, (from, ...args) => void hear(from, ...args).catch(() => {}))
}

/** Writes every failure to the log before it goes on to the caller. */
const withLog =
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

/** Tells every window. */
export const push = <F extends Form>(channel: string & Heard<F>, ...value: Parameters<F>): void =>
  shell().bridge.broadcast(channel, value[0])

/** Tells one window: the one whose request the news belongs to, or the one in front. */
export const pushTo = <F extends Form>(
  window: ShellWindow,
  channel: string & Heard<F>,
  ...value: Parameters<F>
): void => window.push(channel, value[0])
