// What applications and services of earlier versions tell in their sentences alone. Both sides still hear each other: what is
// known by its words here has a field of its own by now, and nothing else is decided by words.

import type { WaitsFor } from './waits-for'

const REASONS: [RegExp, WaitsFor][] = [
  [/^Connect /, 'connections'],
  [/\bIntegrations\b/, 'repair'],
  [/\bAssign it again\b/, 'assignment'],
  [/^(?:Waiting |Open the stage |The stage failed |The work stands still )/, 'stage'],
]

/** Any other reason is in somebody's own words, and waits for a person. */
export const waitsForInWords = (reason: string | null): WaitsFor =>
  reason === null ? 'stage' : (REASONS.find(([words]) => words.test(reason))?.[1] ?? 'person')

/** For a check that was stopped. */
export const isCanceledInWords = ({ status, summary }: { status: string; summary: string | null }): boolean =>
  status === 'failed' && summary === 'Canceled'

/** For a finding that a newer run has closed, and nobody has decided about. */
export const isSupersededInWords = (reason: string | null): boolean =>
  reason?.startsWith('Superseded by run #') ?? false
