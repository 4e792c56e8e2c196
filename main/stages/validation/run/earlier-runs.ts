// Reads plans and results of earlier runs from their logs.

import { resultIn } from '../../../../common/iterations'
import { getRunLogsAfter, listIterations, listStageRuns } from '../../../session'
import type { Run } from '../../../session/records'
import { eventOf, parseLine } from '../../common/log'
import type { Stage09Memory } from '../memory'
import type { Released } from '../plan/live'
import { isHidden, type PriorPlan } from '../plan/reuse'
import type { Stage09Event } from '../records'

const MOST_RUNS = 10

type Logged<T> = Extract<Stage09Event, { type: T }>

/** The newest plan of an earlier run. Null: there is none, or the logs can't be read. */
export async function priorPlan(runs: readonly Run[], current: Run): Promise<PriorPlan | null> {
  for (const run of runsBefore(runs, current)) {
    const event = await lastEvent(run, 'plan')
    if (event === undefined) return null
    if (!event) continue
    // A plan in which the log has hidden secrets isn't what it was, and can't be used again.
    return isHidden(event.plan) ? null : { run: run.number, event }
  }
  return null
}

const runsBefore = (runs: readonly Run[], current: Run): Run[] =>
  runs
    .filter(({ id }) => id !== current.id)
    .sort((one, other) => other.number - one.number)
    .slice(0, MOST_RUNS)

/** The last event of that type in the run's log. Null: there is none. Undefined: the log can't be read. */
async function lastEvent<T extends Stage09Event['type']>(
  run: Run,
  eventType: T,
): Promise<Logged<T> | null | undefined> {
  const events = await eventsOf(run)
  return events && lastOf(events, eventType)
}

async function eventsOf(run: Run): Promise<Stage09Event[] | undefined> {
  const read = await getRunLogsAfter(run.id, 0, 'system')
  if (!read.ok) return undefined
  return read.data.flatMap(({ text, ts }) => {
    const line = parseLine(text, ts, { run: run.number })
    return ((line && eventOf(line)) ?? []) as Stage09Event[]
  })
}

const lastOf = <T extends Stage09Event['type']>(events: readonly Stage09Event[], wanted: T) =>
  (events.findLast(({ type }) => type === wanted) as Logged<T> | undefined) ?? null

const NOT_READ = 'What earlier releases have passed can’t be read, and it has to be tried again'

/** The validations of earlier releases, the newest first. Throws when one can't be read, since none may be left out. */
export async function releasedBefore({ project, stage }: Stage09Memory): Promise<Released[]> {
  if (project.pipelineKind !== 'loop' || !(project.iteration > 1)) return []
  const [iterations, runs] = await Promise.all([
    listIterations(project.id),
    listStageRuns(project.id, stage.number),
  ])
  if (!iterations.ok) throw new Error(`${NOT_READ}: ${iterations.error.message}`)
  if (!runs.ok) throw new Error(`${NOT_READ}: ${runs.error.message}`)

  const released = iterations.data
    .filter(({ number, shippedAt }) => shippedAt && number < project.iteration)
    .sort((one, other) => other.number - one.number)
  const validations = released.map(async ({ number: iteration }) => {
    const run = resultIn(runs.data, iteration)
    if (!run) return []
    const events = await eventsOf(run)
    if (!events) throw new Error(`${NOT_READ}.`)
    const plan = lastOf(events, 'plan')?.plan
    if (!Array.isArray(plan?.scenarios)) return []
    const results = new Map(
      events.flatMap(event => (event.type === 'scenario' ? [[event.key, event.status]] : [])),
    )
    const passed = [...results].flatMap(([key, status]) => (status === 'failed' ? [] : [key]))
    return [{ iteration, plan, passed: new Set(passed) }]
  })
  return (await Promise.all(validations)).flat()
}
