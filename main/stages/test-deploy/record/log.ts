// What the stage writes into a run's log. A preview of a merged phase has no run of its own: its lines stand in the
// implementation's run, under the deployment's id, where that stage passes them over.

import { withoutSecrets } from '../../../core/process'
import type { DeployStepKey, StepLine } from '../../../deploy/records'
import type { Run, RunLogChunk } from '../../../session/records'
import { asItIs, type LogLine, line, stamp } from '../../common/log'
import { isObject, parseJson } from '../../common/text'
import type { Stage08Memory } from '../memory'
import type { LoggedEvent, Stage08Event } from '../records'

const OWN = 'event'
const BORROWED = 'deploy'

export const deploymentOf = (event: Stage08Event): string =>
  event.type === 'plan' ? event.plan.deploymentId : event.deploymentId

export const isBorrowed = ({ stage }: Pick<Stage08Memory, 'stage'>, run: Pick<Run, 'stageNumber'>): boolean =>
  run.stageNumber !== stage.number

export function eventChunk(event: Stage08Event, borrowed: boolean): RunLogChunk {
  const written = event.type === 'plan' ? { ...event, plan: asItIs(event.plan) } : event
  return {
    stream: 'system',
    text: `plovin:${borrowed ? BORROWED : OWN} ${JSON.stringify(written, withoutSecrets)}`,
    ts: stamp(),
    ...(borrowed && { toolInvocationId: borrowedKey(deploymentOf(event)) }),
  }
}

/** Null: it tells something else, or what an application of another version has written. */
export function eventIn({ kind, body, at }: Pick<LogLine, 'kind' | 'body' | 'at'>): LoggedEvent | null {
  const event = kind === OWN || kind === BORROWED ? parseJson(body) : null
  if (!isObject(event) || typeof event.type !== 'string') return null
  const { deploymentId, hostPort } = event.type === 'plan' && isObject(event.plan) ? event.plan : event
  // The port stands in commands for the host, and everybody in the workspace can write into a log.
  if (typeof deploymentId !== 'string' || (hostPort != null && typeof hostPort !== 'number')) return null
  return { ...event, ts: at } as LoggedEvent
}

/** Under which the events of a preview stand. */
export const borrowedKey = (deploymentId: string): string => `deploy:${deploymentId}`

/** Under which the log of a step stands. */
export const stepKey = (key: DeployStepKey, deploymentId: string, borrowed: boolean): string =>
  borrowed ? `${borrowedKey(deploymentId)}:${key}` : `step:${key}`

/** The lines must be free of the setup's values already. */
export const stepChunks = (key: string, lines: readonly StepLine[]): RunLogChunk[] =>
  line.terminal(key, lines)
