// Earlier versions have stored failures as a text alone, in runs and in files on this computer. Here their texts tell
// which code they would have today, and where the user can mend them. New failures have both from the beginning.

import { type Failure, inIntegrations, newFailure, type WayOn } from '../core/result'
import type { Run } from '../session/records'

const CODES: [RegExp, string][] = [
  [/^Interrupted: /, 'interrupted'],
  [/^Stopped\.$/, 'canceled'],
  [/isn[’']t installed|not installed|command not found/i, 'missing'],
  [/didn[’']t finish within/i, 'timeout'],
  [/stopped unexpectedly/i, 'crash'],
  [/exited with code \d+/i, 'exit'],
  [/\b429\b|limit was reached|quota/i, 'quota'],
]

const WAYS: [string, WayOn][] = [
  ['Settings → Repository providers', { open: 'repositories' }],
  ['Integrations', inIntegrations()],
]

/** Makes a failure of the text that an earlier version has stored. */
export const failureByWords = (message: string): Failure =>
  newFailure(
    CODES.find(([words]) => words.test(message))?.[1] ?? 'error',
    message,
    WAYS.find(([words]) => message.includes(words))?.[1],
  )

/** Why a run has ended early. Null: it hasn't. */
export function failureOfRun({ error }: Pick<Run, 'error'>): Failure | null {
  if (!error) return null
  const { code, message, way } = error
  if (way !== undefined) return newFailure(code ?? 'error', message, way)
  const byWords = failureByWords(message)
  return { ...byWords, code: code ?? byWords.code }
}
