// Stages that newly need a person: their result waits for review, or they have failed.

import type { StageObservation } from '../../../session'
import { placeOf, type StagePlace, type Turn, watchTurns } from './turns'

export interface AttentionNotice extends StagePlace {
  kind: 'review' | 'failed'
  artifactName: string | null
  runNumber: number | null
  /** Why a stage has failed. */
  reason: string | null
  /** When it came to this, as far as anybody has said. */
  at: string | null
}

export function createAttentionDetector() {
  const { observe, reset } = watchTurns(
    { statuses: ['needs_review', 'failed'], markOf: stage => stage.currentRunId ?? null },
    {},
  )
  return {
    reset,
    observe(seen: StageObservation): { noticed: AttentionNotice[]; reread: string[] } {
      const { turns, reread } = observe(seen)
      return { noticed: turns.map(noticeOf), reread }
    },
  }
}

function noticeOf(turn: Turn): AttentionNotice {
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
