// Tells what the user has approved so far.

import type { GitProject, GitStage } from './records'

/** A stage with one of these states isn't approved, though it may have been once. */
const OPEN_AGAIN = ['queued', 'running', 'needs_review']

/** A stage that runs again after its approval isn't approved anymore. */
export const approved = ({ status, gate }: Pick<GitStage, 'status' | 'gate'>): boolean =>
  Boolean(gate.approvedAt || status === 'done') && !OPEN_AGAIN.includes(status)

/**
 * Whether nothing may be pushed yet: a repository that existed before its project stays as it is until the user's first
 * approval.
 */
export const isReadOnly = ({ source = 'create', stages }: Pick<GitProject, 'source' | 'stages'>): boolean =>
  source !== 'create' && !stages.some(({ status, gate }) => gate.approvedAt || status === 'done')
