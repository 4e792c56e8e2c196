// Puts together from the runs' logs what happened to the releases.

import type { DeployStepKey } from '../../../deploy/records'
import { withEvent } from '../../common/deploying/signs'
import type { LogLine } from '../../common/log'
import type { Stage10Memory } from '../memory'
import type { LoggedEvent, Stage10Event } from '../records'
import { eventIn } from './log'

type EventsRecord = Pick<Stage10Memory, 'events'>
type EventOf<T extends Stage10Event['type']> = Extract<LoggedEvent, { type: T }>

/** Takes one line of a log into the record. Lines may come twice, and in any order. */
export function fold(record: Pick<Stage10Memory, 'events' | 'entries'>, line: LogLine): void {
  const event = eventIn(line)
  if (!event) return
  record.events = withEvent(record.events, event)
  if (event.type !== 'release') return

  // Of a release's entries only the newest counts: the earlier ones were written while it grew.
  const { deploymentId } = event
  const newest = lastEvent(record, 'release', deploymentId)
  record.events = record.events.filter(
    each => each === newest || each.type !== 'release' || each.deploymentId !== deploymentId,
  )
  if (newest) record.entries = { ...record.entries, [deploymentId]: newest.entry }
}

/** The last event of a type, of one release or of all. */
export const lastEvent = <T extends Stage10Event['type']>(
  { events }: EventsRecord,
  type: T,
  deploymentId?: string,
): EventOf<T> | null =>
  (events.findLast(
    event =>
      event.type === type &&
      (deploymentId === undefined || ('deploymentId' in event && event.deploymentId === deploymentId)),
  ) as EventOf<T> | undefined) ?? null

/** The last event of one step of a release: it tells how the step has ended. */
export const stepEvent = (
  { events }: EventsRecord,
  deploymentId: string,
  key: DeployStepKey,
): EventOf<'step'> | null =>
  (events.findLast(
    event => event.type === 'step' && event.key === key && event.deploymentId === deploymentId,
  ) as EventOf<'step'> | undefined) ?? null
