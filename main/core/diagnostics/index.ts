// The diagnostics log: what the process did in the last minutes.

export {
  holdRetention,
  initDiagnostics,
  readEntries,
  record,
  stopDiagnostics,
} from './active'
export { registerDiagnosticsHandlers } from './export'
export type {
  DiagnosticsPage,
  DiagnosticsQuery,
  NewEvent,
} from './log'
export { safeUrl } from './safe-url'
