// When a stage may start, and what a new run makes of it.

import { pad2 } from '../../../common/texts'
import { attentionMessage, type IntegrationStatus } from '../../../common/tools'
import { blockingTools } from '../../../common/who-can'
import {
  changeStage,
  isDeployment,
  isReopened,
  NOT_STARTED,
  type ProjectState,
  type RuleRefusal,
  type RunState,
  type StageState,
} from './project-state'

/** Why a stage can't start now, or null. */
export function refusedStart(
  project: ProjectState,
  stage: StageState,
  asked: {
    trigger: 'user' | 'auto'
    /** How the workspace's tools stand, by their ids. */
    statuses: ReadonlyMap<string, IntegrationStatus>
    busy: boolean
    /** For an AI teammate: the stage's newest run, as far as its application knows. Undefined: it doesn't say. */
    teammate?: { afterRunId: string | null | undefined } | null
  },
): RuleRefusal | null {
  if (project.paused) {
    return {
      code: 'invalid_state',
      message: 'The pipeline is paused. Resume it to start a stage.',
      way: { open: 'pipeline' },
    }
  }
  // Somebody may have begun, or stopped, the stage since the application has looked: it may have slept.
  const { afterRunId = stage.last_run_id } = asked.teammate ?? {}
  // What has failed is tried again when somebody who knows of it has given it to the teammate anew.
  const mayBegin =
    stage.status === 'not_started' || (stage.status === 'failed' && Boolean(asked.teammate?.afterRunId))
  if (asked.teammate && (!mayBegin || afterRunId !== stage.last_run_id)) {
    return { code: 'conflict', message: `Stage ${pad2(stage.number)} has gone on meanwhile.` }
  }
  const before = project.stages.find(
    earlier => earlier.number < stage.number && earlier.status !== 'done' && !isReopened(earlier),
  )
  if (before) {
    return { code: 'invalid_state', message: `Approve stage ${pad2(before.number)} first.` }
  }
  const blocking = blockingTools(stage, toolId => asked.statuses.get(toolId))
  const [first] = blocking
  if (first) {
    return {
      code: 'integration_unreachable',
      message: attentionMessage(blocking),
      way: { open: 'integrations', toolId: first.toolId },
    }
  }
  if (asked.trigger === 'auto' && asked.busy) {
    return { code: 'conflict', message: `Stage ${pad2(stage.number)} is already under way.` }
  }
  return null
}

/** A deployment of something that is live already doesn't lock the stages after it: its stage stays done. */
const keepsDone = (stage: StageState) => stage.status === 'done' && isDeployment(stage)

export function withQueuedRun(project: ProjectState, stage: StageState, run: RunState): ProjectState {
  const newest = { last_run_id: run.id, stale: 0, carried_from: null, iteration: project.iteration } as const
  return changeStage(
    project,
    stage.number,
    keepsDone(stage) ? newest : { ...NOT_STARTED, ...newest, status: 'queued' },
  )
}
