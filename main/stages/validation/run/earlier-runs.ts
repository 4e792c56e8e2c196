// What an earlier run has worked out, from its log: the plan, and the verdict of one that was cut off afterwards.

import { createHash } from 'node:crypto'
import { getRunLogsAfter } from '../../../session'
import type { Run } from '../../../session/records'
import { eventOf, parseLine } from '../../common/log'
import type { PriorPlan } from '../plan/reuse'
import type { Stage09Event } from '../records'

const MOST_RUNS = 10

/** A text that was hidden there is on no page. */
const HIDDEN = /\[redacted [^\]\n]+\]/

type Logged<T> = Extract<Stage09Event, { type: T }>

/** Null: none has one, or they can't be asked. */
export async function priorPlan(runs: readonly Run[], current: Run): Promise<PriorPlan | null> {
  for (const run of earlier(runs, current)) {
    const event = await lastEvent(run, 'plan')
    if (event === undefined) return null
    if (!event) continue
    return HIDDEN.test(JSON.stringify(event.plan)) ? null : { run: run.number, event }
  }
  return null
}

export const questionOf = (...parts: unknown[]): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex')

/** The answer to the same question, for which a run has paid that never came to its end. */
export async function paidVerdict(
  runs: readonly Run[],
  current: Run,
  question: string,
): Promise<Logged<'verify'> | null> {
  const [last] = earlier(runs, current)
  const event = last?.status === 'failed' ? await lastEvent(last, 'verify') : null
  return event?.question === question && !HIDDEN.test(JSON.stringify(event)) ? event : null
}

const earlier = (runs: readonly Run[], current: Run): Run[] =>
  runs
    .filter(({ id }) => id !== current.id)
    .sort((one, other) => other.number - one.number)
    .slice(0, MOST_RUNS)

/** Undefined: the log can't be read. */
async function lastEvent<T extends Stage09Event['type']>(
  run: Run,
  wanted: T,
): Promise<Logged<T> | null | undefined> {
  const read = await getRunLogsAfter(run.id, 0, 'system')
  if (!read.ok) return undefined
  const event = read.data
    .flatMap(({ text, ts }) => {
      const line = parseLine(text, '', run.number, ts)
      return (line && eventOf(line)) ?? []
    })
    .findLast(({ type }) => type === wanted)
  return (event as unknown as Logged<T> | undefined) ?? null
}
