import type { GitStage } from './records'

const OPEN_AGAIN = ['queued', 'running', 'needs_review']

/** A stage that runs again after its approval isn't approved anymore. */
export const approved = ({ status, gate }: Pick<GitStage, 'status' | 'gate'>): boolean =>
  Boolean(gate.approvedAt || status === 'done') && !OPEN_AGAIN.includes(status)
