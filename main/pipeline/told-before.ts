// Failures that were stored before they had a code and a way on: runs, and steps that wait on this computer. Their words are
// all there is to tell them by. Nothing new is decided here.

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

/** The first that matches. */
export const failureInWords = (message: string): Failure =>
  newFailure(
    CODES.find(([words]) => words.test(message))?.[1] ?? 'error',
    message,
    WAYS.find(([words]) => message.includes(words))?.[1],
  )

/** Why a run has ended early. */
export function failureOfRun({ error }: Pick<Run, 'error'>): Failure | null {
  if (!error) return null
  const told = failureInWords(error.message)
  const { code, message, way } = error
  return way === undefined ? { ...told, code: code ?? told.code } : newFailure(code ?? 'error', message, way)
}
