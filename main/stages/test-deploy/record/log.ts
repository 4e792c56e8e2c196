// Turns the stage's events into lines of a run's log, and back. The preview of a merged phase has no run of its own: it borrows the
// implementation's, where its lines are marked with the deployment's id, so that the other stage can leave them out.

import { withoutSecrets } from '../../../core/process'
import type { DeployStepKey, StepLine } from '../../../deploy/records'
import type { Run, RunLogChunk } from '../../../session/records'
import { asItIs, type LogLine, line, stamp } from '../../common/log'
import { isObject, parseJson } from '../../common/text'
import type { Stage08Memory } from '../memory'
import type { LoggedEvent, Stage08Event } from '../records'

/** In the log, an event begins with "plovin:event", or with "plovin:deploy" in a borrowed run. */
const OWN_EVENT = 'event'
const BORROWED_EVENT = 'deploy'

export const deploymentOf = (event: Stage08Event): string =>
  event.type === 'plan' ? event.plan.deploymentId : event.deploymentId

export const isBorrowedRun = (
  { stage }: Pick<Stage08Memory, 'stage'>,
  run: Pick<Run, 'stageNumber'>,
): boolean => run.stageNumber !== stage.number

/** Whether the log that is written to belongs to the implementation's run. */
interface LogPlace {
  isBorrowed: boolean
}

export function eventChunk(event: Stage08Event, { isBorrowed }: LogPlace): RunLogChunk {
  // A plan is read again to go on with the deployment, so nothing in it may be taken for a secret and hidden.
  const loggedEvent = event.type === 'plan' ? { ...event, plan: asItIs(event.plan) } : event
  return {
    stream: 'system',
    text: `plovin:${isBorrowed ? BORROWED_EVENT : OWN_EVENT} ${JSON.stringify(loggedEvent, withoutSecrets)}`,
    ts: stamp(),
    ...(isBorrowed && { toolInvocationId: borrowedKey(deploymentOf(event)) }),
  }
}

/**
 * The event in a line. Null: the line is something else, or another version of the application wrote it in a form that isn't
 * known here.
 */
export function eventIn({ kind, body, at }: Pick<LogLine, 'kind' | 'body' | 'at'>): LoggedEvent | null {
  const event = kind === OWN_EVENT || kind === BORROWED_EVENT ? parseJson(body) : null
  if (!isObject(event) || typeof event.type !== 'string') return null
  const { deploymentId, hostPort } = event.type === 'plan' && isObject(event.plan) ? event.plan : event
  // Everybody in the workspace can write into a log, and the port becomes a part of commands on the host: it must be a number.
  if (typeof deploymentId !== 'string' || (hostPort != null && typeof hostPort !== 'number')) return null
  return { ...event, ts: at } as LoggedEvent
}

/** Marks the events of a preview in a borrowed log. */
export const borrowedKey = (deploymentId: string): string => `deploy:${deploymentId}`

/** Marks the lines that a step has printed. */
export const stepKey = (key: DeployStepKey, deploymentId: string, { isBorrowed }: LogPlace): string =>
  isBorrowed ? `${borrowedKey(deploymentId)}:${key}` : `step:${key}`

/** The caller has to hide secret values in the lines. */
export const stepChunks = (key: string, lines: readonly StepLine[]): RunLogChunk[] =>
  line.terminal(key, lines)
