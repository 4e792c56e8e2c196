// How runs, their checks and their findings can stand.

import { pad2 } from './texts'

export const RUN_STATUSES = ['queued', 'running', 'needs_review', 'done', 'failed', 'canceled'] as const
export type RunStatus = (typeof RUN_STATUSES)[number]

/** Whose turn it is: a run, or its stage, also waits for a person while it is "running". */
export const standsAt = <Status extends string>({
  status,
  waitsFor,
}: {
  status: Status
  waitsFor?: string
}): Status | 'needs_review' => (status === 'running' && waitsFor ? 'needs_review' : status)

interface Standing {
  number: number
  status: string
  waitsFor?: string
}

/** Why nobody else changes what a stage makes now. Null: they may. */
export function whyHeld({ number, status, waitsFor }: Standing): string | null {
  if (status !== 'running' && status !== 'queued') return null
  const does = waitsFor
    ? `waits for ${waitsFor.charAt(0).toLowerCase()}${waitsFor.slice(1)}`
    : 'is working right now'
  return `Stage ${pad2(number)} ${does}.`
}

export function whyNoUpload(stage: Standing): string | null {
  const why = whyHeld(stage)
  return why && `${why} Upload ${stage.waitsFor ? 'after that' : 'once it stops'}.`
}

/** So long after its last sign, the computer that works on a run is taken for gone. It gives four a minute. */
export const GONE_MS = 5 * 60_000

const CLOSED: readonly (RunStatus | undefined)[] = ['done', 'failed', 'canceled']
/** It has ended for good: what is asked for now takes a new one. */
export const isClosedRun = (run: { status: RunStatus } | null | undefined): boolean =>
  CLOSED.includes(run?.status)

export const CHECK_STATUSES = ['queued', 'running', 'passed', 'needs_review', 'failed'] as const

/** The most severe first. */
export const SEVERITIES = ['critical', 'high', 'medium', 'low', 'info'] as const
export type Severity = (typeof SEVERITIES)[number]

export type FailureKind = 'canceled' | 'missing' | 'timeout' | 'crash' | 'exit' | 'quota' | 'error'
