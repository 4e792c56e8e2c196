// The main process's side of the bridge: who answers which request of a page.

import type { Bridge, ShellWindow } from './types'
import type { FromPage, ToPage } from './window/page'

type Request = Exclude<FromPage, { broken: unknown }>
type Run = (from: ShellWindow, ...args: never[]) => unknown

export interface BridgeDesk extends Omit<Bridge, 'broadcast'> {
  /** The answer to a page's message; null when the page expects none. */
  answer(from: ShellWindow, request: Request): Promise<ToPage | null>
}

export function createBridgeDesk(): BridgeDesk {
  const handlers = new Map<string, Run>()
  const listeners = new Map<string, Run>()

  return {
    handle(channel, run) {
      if (handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already.`)
      handlers.set(channel, run)
    },
    listen(channel, run) {
      if (listeners.has(channel)) throw new Error(`The channel ${channel} has a listener already.`)
      listeners.set(channel, run)
    },
    async answer(from, request) {
      const { id, channel } = request
      const expectsAnswer = id !== undefined
      const run = expectsAnswer ? handlers.get(channel) : listeners.get(channel)
      try {
        if (!run) throw new Error(`Nothing answers on the channel ${channel}.`)
        const value = await run(from, ...(argumentsOf(request) as never[]))
        return expectsAnswer ? { id, value } : null
      } catch (error) {
        const failure = error instanceof Error ? error.message : String(error)
        if (expectsAnswer) return { id, failure }
        console.warn(`[plovin] A message on ${channel} was not heard: ${failure}`)
        return null
      }
    },
  }
}

/** JSON has no `undefined`, so the page names the arguments that were. */
function argumentsOf({ args, absent = [] }: Request): unknown[] {
  return args.map((value, index) => (absent.includes(index) ? undefined : value))
}

/** What a page sent, or null when it isn't a message: the page may hold anything by now. */
export function parseFromPage(text: string): FromPage | null {
  try {
    const message = JSON.parse(text)
    // `broken` says why the page has no bridge: the script that makes it has failed.
    if (typeof message?.broken?.message === 'string') return message
    const { id, channel, args, absent = [] } = message
    const isRequest =
      typeof channel === 'string' &&
      Array.isArray(args) &&
      Array.isArray(absent) &&
      (id === undefined || Number.isSafeInteger(id))
    return isRequest ? message : null
  } catch {
    return null
  }
}
