// Listens to what the process does anyway: its console, its HTTP calls and its uncaught errors.

import { format } from 'node:util'
import { certificateProblem, codeOf } from '../../../common/node/trust'
import { redact } from '../process/redact'
import { messageOf } from '../result'
import type { NewEvent } from './log'

type Record = (event: NewEvent) => void

const LEVELS = { log: 'info', info: 'info', warn: 'warn', error: 'error' } as const

/** Returns what gives the console back as it was. */
export function hookConsole(record: Record): () => void {
  const { log, info, warn, error } = console
  const before = { log, info, warn, error }
  for (const method of ['log', 'info', 'warn', 'error'] as const) {
    console[method] = (...args: unknown[]) => {
      const message = safely(args)
      // What is printed often ends in a log of the system's.
      before[method](message)
      record({ level: LEVELS[method], kind: 'console', message })
    }
  }
  return () => void Object.assign(console, before)
}

function safely(args: unknown[]): string {
  try {
    return redact(format(...args))
  } catch {
    return '(an argument that can’t be printed)'
  }
}

export function hookFetch(record: Record): () => void {
  const before = globalThis.fetch
  if (!before) return () => {}
  globalThis.fetch = async (input, init) => {
    const request = input instanceof Request ? input : null
    const url = request?.url ?? String(input)
    const method = (init?.method ?? request?.method ?? 'GET').toUpperCase()
    const started = performance.now()
    const note = (status: number, message?: string) =>
      record({
        level: message === undefined ? 'info' : 'error',
        kind: 'http',
        method,
        url,
        status,
        ms: Math.round(performance.now() - started),
        message,
      })
    try {
      const response = await before(input, init)
      note(response.status, response.ok ? undefined : `HTTP ${response.status}`)
      return response
    } catch (error) {
      const reason = certificateProblem(error) ?? codeOf(error)
      note(0, `${messageOf(error)}${reason ? ` (${reason})` : ''}`)
      throw error
    }
  }
  return () => {
    globalThis.fetch = before
  }
}

/** An uncaught exception still ends the process; a rejection that nobody handled no longer does. */
export function hookProcess(record: Record): void {
  // A terminal that was closed takes no more lines. Agents still work then, and the user is only just being asked.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  process.on('uncaughtExceptionMonitor', error => {
    const message = error instanceof Error ? `${nameOf(error)}\n${error.stack}` : String(error)
    record({ level: 'error', kind: 'uncaught', message })
  })
  process.on('unhandledRejection', reason => {
    const message = reason instanceof Error ? nameOf(reason) : `unhandledRejection ${String(reason)}`
    record({ level: 'error', kind: 'uncaught', message })
  })
}

const nameOf = (error: Error) => `${error.name}: ${error.message}`
