// Lets one observer see the projects and stages that are read anyway, so that notices need few reads of their own.

import type { Result } from '../../core/result'
import type { Project, ProjectCard, Stage } from '../records'

export type StageObservation =
  | { kind: 'cards'; cards: ProjectCard[] }
  | { kind: 'stages'; projectId: string; stages: Stage[] }
  | { kind: 'project'; project: Project }
  | { kind: 'approved'; projectId: string; stage: Stage }

type Observer = (observation: StageObservation) => void

let observer: Observer | null = null

export function observeStages(next: Observer | null): void {
  observer = next
}

/** The observer never changes what it sees, and its trouble is its own. */
export function tell(observation: StageObservation): void {
  try {
    observer?.(observation)
  } catch (error) {
    console.error('[plovin] Watching the stages:', error)
  }
}

export async function withObservation<T>(
  pending: Promise<Result<T>>,
  observation: (data: T) => StageObservation,
): Promise<Result<T>> {
  const result = await pending
  if (result.ok) tell(observation(result.data))
  return result
}
