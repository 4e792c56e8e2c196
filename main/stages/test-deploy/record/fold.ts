// What the logs tell of the newest deployment.

import type { DeployStepKey } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import type { LogLine } from '../../common/log'
import type { Stage08Memory } from '../memory'
import type { LoggedEvent, Stage08Event } from '../records'
import { deploymentOf, eventIn } from './log'

/** Lines that were just written and lines that are read again, in whichever order they come. */
export function fold(r: Pick<Stage08Memory, 'deployments' | 'events'>, line: LogLine): void {
  const event = eventIn(line)
  if (event && deploymentOf(event) === r.deployments[0]?.id) r.events = withEvent(r.events, event)
}

/** By their times. */
export function withEvent<E extends { ts: string; type: string }>(events: readonly E[], event: E): E[] {
  const before = events.findLastIndex(({ ts }) => ts <= event.ts)
  const all = events.toSpliced(before + 1, 0, event)
  if (event.type !== 'sign') return all
  // Only one sign tells anything: the newest of who began last.
  const sinceOf = (each: E) => ('since' in each && each.type === 'sign' ? String(each.since) : '')
  const since = all.map(sinceOf).sort().at(-1)
  const newest = all.findLast(each => each.type === 'sign' && sinceOf(each) === since)
  return all.filter(each => each.type !== 'sign' || each === newest)
}

type Told = Pick<Stage08Memory, 'events'>
type EventOf<T extends Stage08Event['type']> = Extract<LoggedEvent, { type: T }>

export const lastEvent = <T extends Stage08Event['type']>({ events }: Told, type: T): EventOf<T> | null =>
  (events.findLast(event => event.type === type) as EventOf<T> | undefined) ?? null

/** How a step has ended the last time. */
export const stepEvent = ({ events }: Told, key: DeployStepKey): EventOf<'step'> | null =>
  (events.findLast(event => event.type === 'step' && event.key === key) as EventOf<'step'> | undefined) ??
  null

/** The newest plan: what the deployment's steps have learned. */
export const planOf = (r: Told): DeployPlan | null => lastEvent(r, 'plan')?.plan ?? null
