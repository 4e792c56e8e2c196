// The log of this process: opened once at the start, fed from everywhere, silent before and after.

import { hookConsole, hookFetch, hookProcess } from './hooks'
import { COMPACT_MS, type DiagnosticsPage, type DiagnosticsQuery, type NewEvent, openLog } from './log'

export interface DiagnosticsOptions {
  now?: () => number
  windowMs?: number
  hookConsole?: boolean
  hookFetch?: boolean
  hookProcess?: boolean
}

let active: ReturnType<typeof initDiagnostics> | null = null
/** The process is listened to once, whichever log is open. */
let isProcessHooked = false

/** Opens the log in a folder, in place of the one that was open. */
export function initDiagnostics(folder: string, options: DiagnosticsOptions = {}) {
  stopDiagnostics()
  const log = openLog(folder, options.now, options.windowMs)
  const timer = setInterval(log.compact, COMPACT_MS).unref()
  const unhookConsole = options.hookConsole !== false && hookConsole(record)
  const unhookFetch = options.hookFetch !== false && hookFetch(record)
  if (options.hookProcess !== false && !isProcessHooked) {
    hookProcess(record)
    isProcessHooked = true
  }

  const stop = () => {
    if (active !== handle) return
    active = null
    clearInterval(timer)
    log.compact()
    if (unhookConsole) unhookConsole()
    if (unhookFetch) unhookFetch()
  }
  const handle = { ...log, stop }
  active = handle
  record({ level: 'info', kind: 'console', message: 'diagnostics started' })
  return handle
}

export const record = (event: NewEvent): void => active?.record(event)

export const diagnosticsFile = (): string | null => active?.file ?? null

export const flushDiagnostics = (): void => active?.compact()

export const stopDiagnostics = (): void => active?.stop()

export const readEntries = (query: DiagnosticsQuery = {}): DiagnosticsPage =>
  active?.read(query) ?? { entries: [], nextCursor: null, oldest: null, total: 0 }

/** Has the log keep what a support session may need, until the function that this answers is called. */
export const holdRetention = (): (() => void) => active?.hold() ?? (() => {})
