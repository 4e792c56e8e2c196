// Before migration 18, some facts were told only in sentences for people. It reads them here.

import type { WaitsFor } from '../../../common/waits-for'

const REASONS: [RegExp, WaitsFor][] = [
  [/^Connect /, 'connections'],
  [/\bIntegrations\b/, 'repair'],
  [/\bAssign it again\b/, 'assignment'],
  [/^(?:Waiting |Open the stage |The stage failed |The work stands still )/, 'stage'],
]

/**
 * What an AI teammate's work waits for, by the reason that its card shows. A reason that no version has worded is in somebody's
 * own words, and waits for a person. Without a reason, the stage is what has to be looked at.
 */
export const waitsForInWords = (reason: string | null): WaitsFor =>
  reason === null ? 'stage' : (REASONS.find(([words]) => words.test(reason))?.[1] ?? 'person')

/** Whether a check was stopped by the user. It was stored as failed, with this summary. */
export const isCanceledInWords = ({ status, summary }: { status: string; summary: string | null }): boolean =>
  status === 'failed' && summary === 'Canceled'

/** Whether a check's finding was closed by a newer run, so that nobody has decided about it. */
export const isSupersededInWords = (reason: string | null): boolean =>
  reason?.startsWith('Superseded by run #') ?? false
