// What goes wrong in a page, in the words of the application's diagnostics.

import type { Protocol } from 'devtools-protocol'
import type { Session } from '../browser/connection'
import type { PageEvent } from '../types'

type ConsoleEvent = Extract<PageEvent, { type: 'console' }>

/** Tells of whatever the page's scripts and the browser itself write to the page's console. */
export function tellMessages(session: Session, tell: (event: PageEvent) => void): void {
  session.on('Runtime.consoleAPICalled', event => tell(consoleEvent(event)))
  session.on('Runtime.exceptionThrown', event => tell(exceptionEvent(event)))
  session.on('Log.entryAdded', event => {
    // The page's policy keeps scripts and its own origin on purpose; the browser remarks on it at every load.
    if (!event.entry.text.includes('escape its sandboxing')) tell(logEvent(event))
  })
}

/** The console's functions whose names aren't the level that their messages have here. */
const LEVELS: Record<string, string> = { assert: 'error', log: 'info' }

function consoleEvent({ type, args, stackTrace }: Protocol.Runtime.ConsoleAPICalledEvent): ConsoleEvent {
  const texts = args.map(arg => String(arg.description ?? arg.value ?? arg.unserializableValue ?? arg.type))
  return { type: 'console', level: LEVELS[type] ?? type, text: texts.join(' '), ...placeOf(stackTrace) }
}

function exceptionEvent({ exceptionDetails }: Protocol.Runtime.ExceptionThrownEvent): ConsoleEvent {
  const { text, exception, stackTrace, url = '', lineNumber } = exceptionDetails
  const hasFrames = Boolean(stackTrace?.callFrames.length)
  const place = hasFrames ? placeOf(stackTrace) : { source: url, line: lineNumber + 1 }
  const thrown = exception?.description ?? exception?.value
  return { type: 'console', level: 'error', text: thrown ? `${text} ${thrown}` : text, ...place }
}

function logEvent({ entry }: Protocol.Log.EntryAddedEvent): ConsoleEvent {
  const { level, text, url = '', lineNumber } = entry
  return { type: 'console', level, text, source: url, line: lineNumber === undefined ? 0 : lineNumber + 1 }
}

/** Where a message was written. The browser counts lines from 0, and here 0 is an unknown line. */
function placeOf(trace?: Protocol.Runtime.StackTrace): { source: string; line: number } {
  const frame = trace?.callFrames[0]
  return frame ? { source: frame.url, line: frame.lineNumber + 1 } : { source: '', line: 0 }
}

/** The browser's own numbers for why a page didn't load. */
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

/** `text` is the browser's own, as "net::ERR_CONNECTION_REFUSED". */
export function loadFailure(text: string, url: string): PageEvent {
  const description = text.replace(/^net::/, '')
  return { type: 'load-failed', code: LOAD_ERRORS[description] ?? null, description, url, mainFrame: true }
}
