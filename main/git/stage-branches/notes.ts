// What git is doing for each stage right now, and what last stood in its way.

import type { WorkItem } from '../../core/work-guard'
import type { StageTarget } from './records'

export interface StageNote {
  error: string | null
  busy: string | null
}

const BLANK: StageNote = { error: null, busy: null }
const notes = new Map<string, StageNote>()

const keyOf = (projectId: string, stageNumber: number) => `${projectId}:${stageNumber}`

export const noteOf = (projectId: string, stageNumber: number): StageNote =>
  notes.get(keyOf(projectId, stageNumber)) ?? BLANK

export function note(
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  change: Partial<StageNote>,
): void {
  notes.set(keyOf(project.id, stage.number), { ...noteOf(project.id, stage.number), ...change })
}

/** For the work guard: the application doesn't quit unasked while git is at work. */
export const runningGitWork = (): WorkItem[] =>
  [...notes].flatMap(([key, { busy }]) => {
    const colon = key.lastIndexOf(':')
    const stage = Number(key.slice(colon + 1))
    return busy ? [{ projectId: key.slice(0, colon), project: null, stage, activity: busy }] : []
  })
