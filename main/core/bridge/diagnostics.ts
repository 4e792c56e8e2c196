// The diagnostics log, saved where the user chooses.

import type { Result } from '../result'
import { ask, channels } from './operations'

export const DiagnosticsChannels = channels('diagnostics:', {
  /** Answers where the copy is. Null: the user has closed the dialog without saving one. */
  exportLogs: ask<() => Result<string | null>>(),
})
