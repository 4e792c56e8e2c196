// The plan that an earlier run has worked with, out of its log.

import { getRunLogsAfter } from '../../../session'
import type { Run } from '../../../session/records'
import { eventOf, parseLine } from '../../common/log'
import type { PriorPlan } from '../plan/reuse'

const MOST_RUNS = 10

/** A text that was hidden there is on no page. */
const HIDDEN = /\[redacted [^\]\n]+\]/

/** Null: none has one, or they can't be asked. */
export async function priorPlan(runs: readonly Run[], current: Run): Promise<PriorPlan | null> {
  const earlier = runs
    .filter(({ id }) => id !== current.id)
    .sort((one, other) => other.number - one.number)
    .slice(0, MOST_RUNS)
  for (const run of earlier) {
    const read = await getRunLogsAfter(run.id, 0, 'system')
    if (!read.ok) return null
    const event = read.data
      .flatMap(({ text, ts }) => {
        const line = parseLine(text, '', run.number, ts)
        return (line && eventOf(line)) ?? []
      })
      .findLast(({ type }) => type === 'plan')
    if (!event) continue
    return HIDDEN.test(JSON.stringify(event.plan))
      ? null
      : { run: run.number, event: event as unknown as PriorPlan['event'] }
  }
  return null
}
