// What the stage writes into a run's log. A preview of a merged phase has no run of its own: its lines stand in the
// implementation's run, under the deployment's id, where that stage passes them over.

import { exact, withoutSecrets } from '../../../core/process'
import type { DeployStepKey } from '../../../deploy/records'
import type { Run, RunLogChunk } from '../../../session/records'
import { line, stamp } from '../../common/log'
import { parseJson } from '../../common/text'
import type { Stage08Memory } from '../memory'
import type { LoggedEvent, Stage08Event, StepLine } from '../records'

const OWN = 'plovin:event '
const BORROWED = 'plovin:deploy '

const deploymentOf = (event: Stage08Event): string =>
  event.type === 'plan' ? event.plan.deploymentId : event.deploymentId

export const isBorrowed = ({ stage }: Pick<Stage08Memory, 'stage'>, run: Pick<Run, 'stageNumber'>): boolean =>
  run.stageNumber !== stage.number

/** Names and values of a plan are read on: nothing in them may be changed. */
const readOn = (value: unknown): unknown =>
  typeof value === 'string'
    ? exact(value)
    : Array.isArray(value)
      ? value.map(readOn)
      : value && typeof value === 'object'
        ? Object.fromEntries(Object.entries(value).map(([name, part]) => [name, readOn(part)]))
        : value

export function eventChunk(event: Stage08Event, borrowed: boolean): RunLogChunk {
  const written = event.type === 'plan' ? { ...event, plan: readOn(event.plan) } : event
  return {
    stream: 'system',
    text: (borrowed ? BORROWED : OWN) + JSON.stringify(written, withoutSecrets),
    ts: stamp(),
    ...(borrowed && { toolInvocationId: `deploy:${deploymentOf(event)}` }),
  }
}

export function parseEvent(text: string, ts: string): LoggedEvent | null {
  const prefix = [OWN, BORROWED].find(each => text.startsWith(each))
  const event = prefix && parseJson(text.slice(prefix.length))
  return event && typeof event === 'object' && 'type' in event ? ({ ...event, ts } as LoggedEvent) : null
}

/** Under which the log of a step stands. */
export const stepKey = (key: DeployStepKey, deploymentId: string, borrowed: boolean): string =>
  borrowed ? `deploy:${deploymentId}:${key}` : `step:${key}`

/** They must be free of the setup's values already. */
export const stepChunks = (key: string, lines: readonly StepLine[]): RunLogChunk[] =>
  line.terminal(key, lines)
