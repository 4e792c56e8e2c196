// How runs, their checks and their findings can stand.

export const RUN_STATUSES = ['queued', 'running', 'needs_review', 'done', 'failed', 'canceled'] as const
export type RunStatus = (typeof RUN_STATUSES)[number]

/** So long after its last sign, the computer that works on a run is taken for gone. It gives four a minute. */
export const GONE_MS = 5 * 60_000

const CLOSED: readonly (RunStatus | undefined)[] = ['done', 'failed', 'canceled']
/** The run has ended for good: what is asked for now takes a new one. */
export const isClosedRun = (run: { status: RunStatus } | null | undefined): boolean =>
  CLOSED.includes(run?.status)

export const CHECK_STATUSES = ['queued', 'running', 'passed', 'needs_review', 'failed'] as const

/** The most severe first. */
export const SEVERITIES = ['critical', 'high', 'medium', 'low', 'info'] as const
export type Severity = (typeof SEVERITIES)[number]

export type FailureKind = 'canceled' | 'missing' | 'timeout' | 'crash' | 'exit' | 'quota' | 'error'
