// What goes wrong in a page, in the words of the application's diagnostics.

import type { Protocol } from 'devtools-protocol'
import type { PageEvent } from '../types'

type ConsoleEvent = Extract<PageEvent, { type: 'console' }>

/** The console's own functions whose messages are warnings or errors under another name. */
const LEVELS: Record<string, string> = { assert: 'error', log: 'info' }

export function consoleEvent({
  type,
  args,
  stackTrace,
}: Protocol.Runtime.ConsoleAPICalledEvent): ConsoleEvent {
  const text = args.map(arg => String(arg.description ?? arg.value ?? arg.unserializableValue ?? arg.type))
  return { type: 'console', level: LEVELS[type] ?? type, text: text.join(' '), ...place(stackTrace) }
}

export function exceptionEvent({ exceptionDetails }: Protocol.Runtime.ExceptionThrownEvent): ConsoleEvent {
  const { text, exception, stackTrace, url = '', lineNumber } = exceptionDetails
  const from = stackTrace?.callFrames.length ? place(stackTrace) : { source: url, line: lineNumber + 1 }
  const what = exception?.description ?? exception?.value
  return { type: 'console', level: 'error', text: what ? `${text} ${what}` : text, ...from }
}

export function logEvent({ entry }: Protocol.Log.EntryAddedEvent): ConsoleEvent {
  const { level, text, url = '', lineNumber } = entry
  return { type: 'console', level, text, source: url, line: lineNumber === undefined ? 0 : lineNumber + 1 }
}

/** The browser counts lines from 0. */
function place(trace?: Protocol.Runtime.StackTrace): { source: string; line: number } {
  const frame = trace?.callFrames[0]
  return frame ? { source: frame.url, line: frame.lineNumber + 1 } : { source: '', line: 0 }
}

const LOAD_ERRORS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_TIMED_OUT: -7,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_INVALID_RESPONSE: -320,
  ERR_EMPTY_RESPONSE: -324,
}

/** "net::ERR_CONNECTION_REFUSED" with the number that it has in the browser. */
export function loadFailure(text: string, url: string): PageEvent {
  const description = text.replace(/^net::/, '')
  return { type: 'load-failed', code: LOAD_ERRORS[description] ?? null, description, url, mainFrame: true }
}
