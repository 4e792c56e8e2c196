/** The labels of a run's status, and the filters by status. */
import type { RunStatus } from '../../../main/session/records'

export const RUN_STATUS: Record<
  RunStatus | 'interrupted',
  { label: string; tone: 'neutral' | 'accent' | 'warning' | 'success' | 'danger' }
> = {
  queued: { label: 'Queued', tone: 'neutral' },
  running: { label: 'Running', tone: 'accent' },
  needs_review: { label: 'Needs review', tone: 'warning' },
  done: { label: 'Done', tone: 'success' },
  failed: { label: 'Failed', tone: 'danger' },
  interrupted: { label: 'Interrupted', tone: 'warning' },
  canceled: { label: 'Canceled', tone: 'neutral' },
}

export type StatusChoice = 'all' | 'active' | 'needs_review' | 'done' | 'failed' | 'canceled'

/** In the order in which they are offered. Without `statuses`, all runs are listed. */
export const STATUS_FILTER: Record<StatusChoice, { label: string; statuses?: RunStatus[] }> = {
  all: { label: 'All' },
  active: { label: 'Running', statuses: ['queued', 'running'] },
  needs_review: { label: 'Needs review', statuses: ['needs_review'] },
  done: { label: 'Done', statuses: ['done'] },
  failed: { label: 'Failed', statuses: ['failed'] },
  canceled: { label: 'Canceled', statuses: ['canceled'] },
}
