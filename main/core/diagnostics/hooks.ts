// Listens to what the process does anyway: its console, its HTTP calls and its uncaught errors.

import { format } from 'node:util'
import { certificateProblem, codeOf } from '../../../common/node/trust'
import { redact } from '../process/redact'
import { messageOf } from '../result'
import type { NewEvent } from './log'

/** Writes an event into the diagnostic log. */
type RecordEvent = (event: NewEvent) => void

const LEVELS = { log: 'info', info: 'info', warn: 'warn', error: 'error' } as const

/** The function that it answers gives the console back as it was. */
export function hookConsole(record: RecordEvent): () => void {
  const { log, info, warn, error } = console
  const original = { log, info, warn, error }
  for (const method of ['log', 'info', 'warn', 'error'] as const) {
    console[method] = (...args: unknown[]) => {
      const message = messageWithoutSecrets(args)
      // Without secrets here too: what is printed often ends in a log of the system's.
      original[method](message)
      record({ level: LEVELS[method], kind: 'console', message })
    }
  }
  return () => void Object.assign(console, original)
}

function messageWithoutSecrets(args: unknown[]): string {
  try {
    return redact(format(...args))
  } catch {
    return '(an argument that can’t be printed)'
  }
}

/** The function that it answers gives `fetch` back as it was. */
export function hookFetch(record: RecordEvent): () => void {
  const originalFetch = globalThis.fetch
  if (!originalFetch) return () => {}
  globalThis.fetch = async (input, init) => {
    const request = input instanceof Request ? input : null
    const url = request?.url ?? String(input)
    const method = (init?.method ?? request?.method ?? 'GET').toUpperCase()
    const startedAt = performance.now()
    const recordOutcome = (status: number, message?: string) =>
      record({
        level: message === undefined ? 'info' : 'error',
        kind: 'http',
        method,
        url,
        status,
        ms: Math.round(performance.now() - startedAt),
        message,
      })
    try {
      const response = await originalFetch(input, init)
      recordOutcome(response.status, response.ok ? undefined : `HTTP ${response.status}`)
      return response
    } catch (error) {
      const message = messageOf(error)
      const reason = certificateProblem(error) ?? codeOf(error)
      recordOutcome(0, reason ? `${message} (${reason})` : message)
      throw error
    }
  }
  return () => {
    globalThis.fetch = originalFetch
  }
}

/** An uncaught exception still ends the process; a rejection that nobody handled no longer does. */
export function hookProcess(record: RecordEvent): void {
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
