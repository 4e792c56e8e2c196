// Makes the notice of a stage that needs a person: its result waits for review, or it has failed.

import { placeOf, type StagePlace, type Turn } from './turns'

export interface AttentionNotice extends StagePlace {
  kind: 'review' | 'failed'
  artifactName: string | null
  runNumber: number | null
  /** Why a stage has failed. */
  reason: string | null
  /** When that happened. Null: nobody knows. */
  at: string | null
}

export function attentionOf(turn: Turn): AttentionNotice {
  const { project, stage } = turn
  const activity = project.activities.get(stage.number)
  const hasFailed = stage.status === 'failed'
  return {
    ...placeOf(turn),
    kind: hasFailed ? 'failed' : 'review',
    stageName: turn.stageName ?? activity?.stageName ?? null,
    artifactName: stage.artifactName || activity?.artifactName || null,
    runNumber: activity?.runNumber ?? null,
    reason: (hasFailed && activity?.reason) || null,
    at: activity?.at ?? null,
  }
}
