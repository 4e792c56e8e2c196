// What the logs tell of the newest deployment.

import type { DeployStepKey } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { withEvent } from '../../common/deploying/signs'
import type { LogLine } from '../../common/log'
import type { Stage08Memory } from '../memory'
import type { LoggedEvent, Stage08Event } from '../records'
import { deploymentOf, eventIn } from './log'

/** Lines that were just written and lines that are read again, in whichever order they come. */
export function fold(record: Pick<Stage08Memory, 'deployments' | 'events'>, line: LogLine): void {
  const event = eventIn(line)
  if (event && deploymentOf(event) === record.deployments[0]?.id) {
    record.events = withEvent(record.events, event)
  }
}

type Told = Pick<Stage08Memory, 'events'>
type EventOf<T extends Stage08Event['type']> = Extract<LoggedEvent, { type: T }>

export const lastEvent = <T extends Stage08Event['type']>({ events }: Told, type: T): EventOf<T> | null =>
  (events.findLast(event => event.type === type) as EventOf<T> | undefined) ?? null

/** How a step has ended the last time. */
export const stepEvent = ({ events }: Told, key: DeployStepKey): EventOf<'step'> | null =>
  (events.findLast(event => event.type === 'step' && event.key === key) as EventOf<'step'> | undefined) ??
  null

/** None of its steps was tried again since. */
export const wasCanceled = ({ events }: Told): boolean =>
  events.findLast(({ type }) => type === 'step' || type === 'canceled')?.type === 'canceled'

/** The newest plan: what the deployment's steps have learned. */
export const planOf = (record: Told): DeployPlan | null => lastEvent(record, 'plan')?.plan ?? null
