// The diagnostics log: what the process did in the last minutes.

export {
  type DiagnosticsOptions,
  diagnosticsFile,
  flushDiagnostics,
  holdRetention,
  initDiagnostics,
  readEntries,
  record,
  stopDiagnostics,
} from './active'
export { defaultExportName, exportLogs, registerDiagnosticsHandlers } from './export'
export {
  type DiagnosticsEvent,
  type DiagnosticsPage,
  type DiagnosticsQuery,
  LOG_FILE,
  type NewEvent,
} from './log'
export { safeUrl } from './safe-url'
