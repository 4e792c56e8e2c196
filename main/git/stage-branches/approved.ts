import type { GitProject, GitStage } from './records'

const OPEN_AGAIN = ['queued', 'running', 'needs_review']

/** A stage that runs again after its approval isn't approved anymore. */
export const isApproved = ({ status, gate }: Pick<GitStage, 'status' | 'gate'>): boolean =>
  Boolean(gate.approvedAt || status === 'done') && !OPEN_AGAIN.includes(status)

/** A repository that was there before its project gets nothing from us until the user has approved something. */
export const isReadOnly = ({ source = 'create', stages }: Pick<GitProject, 'source' | 'stages'>): boolean =>
  source !== 'create' && !stages.some(({ status, gate }) => gate.approvedAt || status === 'done')
