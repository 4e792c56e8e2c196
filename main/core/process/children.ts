// Which child processes live right now, whoever started them, so that none is left behind.

import { basename } from 'node:path'
import { signalStarting } from './spawner'

export interface LiveChild {
  pid: number
  command: string
  startedAt: string
}

const childrenByPid = new Map<number, LiveChild>()
const listeners = new Set<() => void>()

/** The oldest first. */
export const liveChildren = (): LiveChild[] => [...childrenByPid.values()]

/** Calls the listener after every start and end. */
export function onChildrenChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function childStarted(pid: number | null | undefined, file: string): void {
  if (!pid) return
  // Deleted first, so that it comes last: the system may have given the number to another program since.
  childrenByPid.delete(pid)
  childrenByPid.set(pid, { pid, command: basename(file), startedAt: new Date().toISOString() })
  tellListeners()
}

export function childEnded(pid: number | null | undefined): void {
  if (pid && childrenByPid.delete(pid)) tellListeners()
}

interface StartedChild {
  readonly pid?: number
  once(event: string, listener: () => void): unknown
}

export function trackChild<Child extends StartedChild>(child: Child, file: string): Child {
  const { pid } = child
  if (!pid) return child
  childStarted(pid, file)
  // Once only: the system may give the number to another child before the streams of this one have closed.
  let isRunning = true
  const end = () => {
    if (isRunning) childEnded(pid)
    isRunning = false
  }
  for (const event of ['exit', 'close', 'error']) child.once(event, end)
  return child
}

/**
 * For a transport that starts its process when it connects: call this before connecting, and what it returns
 * once the connection is there.
 */
export function trackTransport(
  transport: { readonly pid: number | null; onclose?: () => void },
  file: string,
): () => void {
  let pid: number | null = null
  const originalOnClose = transport.onclose
  transport.onclose = () => {
    originalOnClose?.call(transport)
    childEnded(pid)
  }
  return () => {
    pid = transport.pid
    childStarted(pid, file)
  }
}

/** For the application's own end, when nothing can wait: each is asked to end, with the group that it leads. */
export function signalChildren(): void {
  // Those that are just starting have no process number here yet.
  signalStarting()
  for (const pid of childrenByPid.keys()) {
    for (const target of [-pid, pid]) {
      try {
        process.kill(target, 'SIGTERM')
      } catch {
        // The program leads no group, or has ended.
      }
    }
  }
}

function tellListeners(): void {
  for (const listener of [...listeners]) {
    try {
      listener()
    } catch {
      // The others still want to know.
    }
  }
}
