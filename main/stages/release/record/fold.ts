// What the logs tell of the releases.

import type { DeployStepKey } from '../../../deploy/records'
import { withEvent } from '../../common/deploying/signs'
import type { LogLine } from '../../common/log'
import type { Stage10Memory } from '../memory'
import type { LoggedEvent, Stage10Event } from '../records'
import { eventIn } from './log'

type Told = Pick<Stage10Memory, 'events'>
type EventOf<T extends Stage10Event['type']> = Extract<LoggedEvent, { type: T }>

/** Lines that were just written and lines that are read again, in whichever order they come. */
export function fold(record: Pick<Stage10Memory, 'events' | 'entries'>, line: LogLine): void {
  const event = eventIn(line)
  if (!event) return
  record.events = withEvent(record.events, event)
  if (event.type !== 'release') return
  const { deploymentId } = event
  const newest = lastEvent(record, 'release', deploymentId)
  record.events = record.events.filter(
    each => each === newest || each.type !== 'release' || each.deploymentId !== deploymentId,
  )
  if (newest) record.entries = { ...record.entries, [deploymentId]: newest.entry }
}

/** The last event of one release, or of all. */
export const lastEvent = <T extends Stage10Event['type']>(
  { events }: Told,
  type: T,
  deploymentId?: string,
): EventOf<T> | null =>
  (events.findLast(
    event =>
      event.type === type &&
      (deploymentId === undefined || ('deploymentId' in event && event.deploymentId === deploymentId)),
  ) as EventOf<T> | undefined) ?? null

/** How a step has ended the last time. */
export const stepEvent = (
  { events }: Told,
  deploymentId: string,
  key: DeployStepKey,
): EventOf<'step'> | null =>
  (events.findLast(
    event => event.type === 'step' && event.key === key && event.deploymentId === deploymentId,
  ) as EventOf<'step'> | undefined) ?? null
