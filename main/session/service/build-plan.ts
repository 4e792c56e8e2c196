// The phases of the build plan and their tasks.

import type { Phase, PhaseTask } from '../records'
import { call, idempotent, path } from './client'

export interface PlannedPhase
  extends Pick<Phase, 'number' | 'name' | 'weeks' | 'features' | 'exitCriteria' | 'risks'> {
  /** The names of features that earlier phases have built, and this one changes, by the names of that work. */
  changes?: Record<string, string>
  /** Those that it takes out of the product. */
  takesOut?: Record<string, string>
}

export const listPhases = (projectId: string) => call<Phase[]>('GET', path`/projects/${projectId}/phases`)

/** The phases of earlier iterations. */
export const listEarlierPhases = (projectId: string) =>
  call<Phase[]>('GET', path`/projects/${projectId}/phases?earlier=1`)

export const createPhases = (projectId: string, body: { phases: PlannedPhase[] }) =>
  call<Phase[]>('POST', path`/projects/${projectId}/phases`, body, idempotent())

export const replacePhases = (projectId: string, body: { phases: PlannedPhase[] }) =>
  call<Phase[]>('PUT', path`/projects/${projectId}/phases`, body, idempotent())

export const updatePhase = (id: string, change: Partial<PlannedPhase & Pick<Phase, 'status'>>) =>
  call<Phase>('PATCH', path`/phases/${id}`, change)

/** `skipped` are the names of its features of which every task was skipped. */
export const approvePhase = (projectId: string, id: string, skipped: readonly string[] = []) =>
  call<Phase>('POST', path`/projects/${projectId}/phases/${id}/approve`, { skipped }, idempotent())

/**
 * The key keeps a phase from getting a task twice, when the first answer was lost and the request is sent again. A task
 * without an external id has none.
 */
export const createTask = (phaseId: string, body: Pick<PhaseTask, 'externalId' | 'name' | 'status'>) =>
  call<PhaseTask>(
    'POST',
    path`/phases/${phaseId}/tasks`,
    body,
    body.externalId ? { 'idempotency-key': `${phaseId}-${body.externalId}` } : {},
  )

export const updateTask = (
  id: string,
  change: Partial<
    Pick<PhaseTask, 'status' | 'steps' | 'filesChanged' | 'pullRequest' | 'commitSha' | 'reason'>
  >,
) => call<PhaseTask>('PATCH', path`/tasks/${id}`, change)
