/** What the details say of runs and versions. */
import type { ArtifactApproval, RunStatus } from '../../../../main/session/records'
import { formatDuration } from '../../../ui/format'
import type { BuildRun } from '../sources'

/**
 * Used while a run has no duration: run 9 in review then reads "#9 · in review". A duration of 0
 * still counts as one, since the check is for null.
 */
const RUN_STATE: Record<RunStatus, string> = {
  queued: 'queued',
  running: 'running',
  needs_review: 'in review',
  done: 'done',
  failed: 'failed',
  canceled: 'canceled',
}

/**
 * The history shows these for versions without a note.
 */
export const APPROVAL_PHRASE: Record<ArtifactApproval, string> = {
  approved: 'approved',
  pending: 'waiting for review',
  superseded: 'superseded',
}

/** "#9 · 4m 05s" */
export const runWords = ({ number, durationMs, status }: BuildRun) =>
  `#${number} · ${durationMs === null ? RUN_STATE[status] : formatDuration(durationMs)}`
