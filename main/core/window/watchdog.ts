// Writes the troubles of the window's page to the diagnostics log. It only records: a page that has crashed or
// hangs stays as it is.

import { basename } from 'node:path'
import type { Off, PageEvent, ShellWindow } from '../../shell/types'
import { type NewEvent, record, safeUrl } from '../diagnostics'

/** So many messages of the page's console are recorded within so long. */
const CONSOLE_BURST = 50
const CONSOLE_WINDOW_MS = 10_000
/** The browser's code for a page that didn't load since another was opened meanwhile. */
const ERR_ABORTED = -3

const LEVELS: Record<string, NewEvent['level']> = { warning: 'warn', error: 'error' }

export function watchRenderer(window: ShellWindow): Off {
  const limitConsole = burstLimit()
  return window.on('page', event => {
    const trouble = describeTrouble(event)
    if (!trouble) return
    const entries = event.type === 'console' ? limitConsole(trouble) : [trouble]
    for (const entry of entries) record(entry)
  })
}

const trouble = (level: NewEvent['level'], message: string, fields: Partial<NewEvent> = {}): NewEvent => ({
  level,
  kind: 'renderer',
  message,
  ...fields,
})

/** Null for what isn't worth a line. */
export function describeTrouble(event: PageEvent): NewEvent | null {
  switch (event.type) {
    case 'console': {
      const level = LEVELS[event.level]
      return level
        ? trouble(level, `console.${event.level}: ${event.text}${source(event.source, event.line)}`)
        : null
    }
    case 'gone': {
      const { reason, code } = event
      return trouble('error', `render process gone: ${reason ?? 'unknown'} (exit code ${code ?? '?'})`, {
        code,
      })
    }
    case 'unresponsive':
      return trouble('warn', 'renderer unresponsive')
    case 'responsive':
      return trouble('info', 'renderer responsive again')
    case 'bridge-error': {
      const { file, error } = event
      const reason = error instanceof Error ? `${error.name}: ${error.message}` : error
      return trouble('error', `preload error in ${basename(file)}: ${reason}`)
    }
    case 'load-failed': {
      const { code, description, mainFrame, url } = event
      if (code === ERR_ABORTED) return null
      const message = `did-fail-load ${code ?? ''} ${description}${mainFrame ? '' : ' (subframe)'}`.trim()
      return trouble('error', message, { code, ...(url && { url: safeUrl(url) }) })
    }
  }
}

/** Where a console message comes from: " (app.js:12)", or nothing. */
function source(address: string, line: number): string {
  if (!address) return ''
  const isUrl = /^(?!file:)[a-z][a-z\d+.-]*:/i.test(address)
  const place = isUrl ? safeUrl(address) : basename(address)
  return line > 0 ? ` (${place}:${line})` : ` (${place})`
}

/**
 * Lets `CONSOLE_BURST` messages through in a time of `CONSOLE_WINDOW_MS`. When the next such time begins, it first tells how
 * many were dropped.
 */
function burstLimit(): (message: NewEvent) => NewEvent[] {
  let start = Number.NEGATIVE_INFINITY
  let recorded = 0
  let dropped = 0
  return message => {
    const events: NewEvent[] = []
    if (Date.now() - start >= CONSOLE_WINDOW_MS) {
      if (dropped) events.push(trouble('warn', `renderer console: ${dropped} more messages dropped`))
      start = Date.now()
      recorded = 0
      dropped = 0
    }
    if (recorded < CONSOLE_BURST) events.push(message)
    else dropped++
    recorded++
    return events
  }
}
