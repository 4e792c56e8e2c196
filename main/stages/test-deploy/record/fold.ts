// Collects the newest deployment's events from the log, and answers questions about them.

import type { DeployStepKey } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { withEvent } from '../../common/deploying/signs'
import type { LogLine } from '../../common/log'
import type { Stage08Memory } from '../memory'
import type { LoggedEvent, Stage08Event } from '../records'
import { deploymentOf, eventIn } from './log'

/**
 * Adds a line's event to the record. Lines may come in any order, and twice: once when they are written, and again when the log
 * is read.
 */
export function fold(record: Pick<Stage08Memory, 'deployments' | 'events'>, line: LogLine): void {
  const event = eventIn(line)
  if (event && deploymentOf(event) === record.deployments[0]?.id) {
    record.events = withEvent(record.events, event)
  }
}

type WithEvents = Pick<Stage08Memory, 'events'>
type EventOf<T extends Stage08Event['type']> = Extract<LoggedEvent, { type: T }>

export const lastEvent = <T extends Stage08Event['type']>(
  { events }: WithEvents,
  type: T,
): EventOf<T> | null => (events.findLast(event => event.type === type) as EventOf<T> | undefined) ?? null

/** The last event of a step, which tells how it ended. */
export const stepEvent = ({ events }: WithEvents, key: DeployStepKey): EventOf<'step'> | null =>
  (events.findLast(event => event.type === 'step' && event.key === key) as EventOf<'step'> | undefined) ??
  null

/** Whether the deployment was canceled, and none of its steps has been tried since. */
export const wasCanceled = ({ events }: WithEvents): boolean =>
  events.findLast(({ type }) => type === 'step' || type === 'canceled')?.type === 'canceled'

/** The newest plan in the log, with what the steps have found out so far. */
export const planOf = (record: WithEvents): DeployPlan | null => lastEvent(record, 'plan')?.plan ?? null
