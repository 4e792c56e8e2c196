// Remembers for each stage what git is doing at the moment, and why its last work failed.

import type { WorkItem } from '../../core/work-guard'
import type { StageTarget } from './records'

export interface StageNote {
  /** Why the last work failed. */
  error: string | null
  /** What git is doing: "Pushing…" */
  busy: string | null
}

const BLANK: StageNote = { error: null, busy: null }
const notes = new Map<string, StageNote>()

const keyOf = (projectId: string, stageNumber: number) => `${projectId}:${stageNumber}`

export const noteOf = (projectId: string, stageNumber: number): StageNote =>
  notes.get(keyOf(projectId, stageNumber)) ?? BLANK

/** Why the last work for the stage failed, in sentences. Null: it hasn't. */
export const troubleOf = ({ project, stage }: Pick<StageTarget, 'project' | 'stage'>): string | null =>
  noteOf(project.id, stage.number).error

export function note(
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  change: Partial<StageNote>,
): void {
  notes.set(keyOf(project.id, stage.number), { ...noteOf(project.id, stage.number), ...change })
}

/** What git is doing for all stages. While there is any of it, the application asks before it quits. */
export const running = (): WorkItem[] =>
  [...notes].flatMap(([key, { busy }]) => {
    const colon = key.lastIndexOf(':')
    const stage = Number(key.slice(colon + 1))
    return busy ? [{ projectId: key.slice(0, colon), project: null, stage, activity: busy }] : []
  })
