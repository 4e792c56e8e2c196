// The diagnostics log, saved where the user chooses.

import type { Result } from '../result'
import { ask, channels } from './operations'

export const DiagnosticsChannels = channels('diagnostics:', {
  exportLogs: ask<() => Result<string | null>>(),
})
