// Makes and words the notice of a stage that has finished.

import type { StageStatus } from '../../../session/records'
import { pad2 } from '../../../stages/common/record'
import { type KnownProject, placeOf, type StagePlace, type Turn } from './turns'

export interface StageCompletion extends StagePlace {
  approvedAt: string | null
  /** Id of the member who has approved it. Null: the gate opened by itself. */
  approvedBy: string | null
  /** The stage that comes next. */
  next: { number: number; name: string | null } | null
  /** Every stage of the project is done. */
  pipelineDone: boolean
  /** The stage's status before. Null: this computer didn't know the stage yet. */
  before: StageStatus | null
}

/** A turn is a stage's change to another status, here to the end of its work. */
export function completionOf(turn: Turn): StageCompletion {
  const { project, stage, before } = turn
  const { stageCount, stages } = project
  return {
    ...placeOf(turn),
    approvedAt: stage.gate?.approvedAt ?? null,
    approvedBy: stage.gate?.approvedBy ?? null,
    next: nextStageAfter(project, stage.number),
    pipelineDone:
      stageCount !== null &&
      stages.size >= stageCount &&
      [...stages.values()].every(({ status }) => status === 'done'),
    before,
  }
}

function nextStageAfter({ stages, stageCount }: KnownProject, number: number): StageCompletion['next'] {
  const later = [...stages].filter(([other]) => other > number).sort(([one], [other]) => one - other)
  // After a loop, some of the later stages may be done already.
  const next = later.find(([, { status }]) => status !== 'done') ?? later[0]
  if (next) return { number: next[0], name: next[1].name }
  return stageCount !== null && stageCount > number ? { number: number + 1, name: null } : null
}

export const stageTag = (number: number): string => `Stage ${pad2(number)}`

export function completionMessage({
  stageNumber,
  stageName,
  projectName,
  next,
  pipelineDone,
}: Pick<StageCompletion, 'stageNumber' | 'stageName' | 'projectName' | 'next' | 'pipelineDone'>): {
  title: string
  body: string
} {
  const finished = projectName
    ? `${projectName} — the stage finished successfully.`
    : 'The stage finished successfully.'
  const nextUp = next && `Next up: ${[stageTag(next.number), next.name].filter(Boolean).join(' · ')}.`
  const closing = pipelineDone ? 'Every stage of the pipeline is done.' : nextUp
  const name = stageName ? ` — ${stageName}` : ''
  return {
    title: `${stageTag(stageNumber)} completed${name}`,
    body: [finished, closing].filter(Boolean).join(' '),
  }
}
