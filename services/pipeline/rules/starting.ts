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
  start: {
    trigger: 'user' | 'auto'
    /** How the workspace's tools stand, by their ids. */
    statuses: ReadonlyMap<string, IntegrationStatus>
    /** Whether the stage has a run that hasn't ended yet. */
    isUnderWay: boolean
    /**
     * Set when an AI teammate starts the stage. `afterRunId` is the newest run of the stage that its application knows
     * of; null when it knows of none, undefined when it doesn't say.
     */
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

  if (start.teammate) {
    // Somebody may have started or stopped the stage since the teammate's application has
    // looked: its computer may have slept.
    const { afterRunId = stage.last_run_id } = start.teammate
    const isUpToDate = afterRunId === stage.last_run_id
    // A failed stage is tried again only when somebody has seen the failure and given the stage to the teammate anew.
    const isRetry = stage.status === 'failed' && Boolean(start.teammate.afterRunId)
    if (!isUpToDate || !(stage.status === 'not_started' || isRetry)) {
      return { code: 'conflict', message: `Stage ${pad2(stage.number)} has gone on meanwhile.` }
    }
  }

  // A stage that was done, and is only back in review since somebody has edited its result, holds up no other.
  const unfinished = project.stages.find(
    earlier => earlier.number < stage.number && earlier.status !== 'done' && !isReopened(earlier),
  )
  if (unfinished) {
    return { code: 'invalid_state', message: `Approve stage ${pad2(unfinished.number)} first.` }
  }

  const blocking = blockingTools(stage, toolId => start.statuses.get(toolId))
  const [firstBlocking] = blocking
  if (firstBlocking) {
    return {
      code: 'integration_unreachable',
      message: attentionMessage(blocking),
      way: { open: 'integrations', toolId: firstBlocking.toolId },
    }
  }

  if (start.trigger === 'auto' && start.isUnderWay) {
    return { code: 'conflict', message: `Stage ${pad2(stage.number)} is already under way.` }
  }
  return null
}

/** The project with a new run in one of its stages. */
export function withQueuedRun(project: ProjectState, stage: StageState, run: RunState): ProjectState {
  const newRun = { last_run_id: run.id, stale: 0, carried_from: null, iteration: project.iteration } as const
  // Whoever deploys once more what is live already doesn't lock the stages after it: this one stays done.
  const staysDone = stage.status === 'done' && isDeployment(stage)
  return changeStage(
    project,
    stage.number,
    staysDone ? newRun : { ...NOT_STARTED, ...newRun, status: 'queued' },
  )
}
