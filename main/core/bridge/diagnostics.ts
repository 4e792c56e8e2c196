// The diagnostics log, saved where the user chooses.

import type { Result } from '../result'

export const DiagnosticsChannels = { exportLogs: 'diagnostics:export-logs' } as const

export interface DiagnosticsRequests {
  'diagnostics:export-logs': () => Result<string | null>
}
