// Whether a version goes on running after it has answered. Docker starts one that has crashed again in no time, and its next page
// comes as if nothing had happened.

import { setTimeout as wait } from 'node:timers/promises'
import { shellQuoted } from '../../core/process'
import { onHost } from '../host/on-host'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'

/** Seconds until the first look: a program takes a moment to end, and Docker one to notice. */
const PAUSE_S = 1
/** Seconds until the next look at a program that has already ended once. */
const LONGER_S = 5

/**
 * Answers what `look` answers, and throws when the version has crashed over it. A program may start again a single time, as to
 * take over its settings: then `look` runs once more. One that crashes over its pages does so again. `secondMs` is how long a second
 * takes: tests have shorter ones.
 */
export async function whileItRuns<T>(
  context: StepContext,
  look: () => Promise<T>,
  secondMs: number,
): Promise<T> {
  const { plan, add } = context
  const endsAtFirst = await countEnds(context)
  const firstResult = await look()
  if (await keepsRunning(context, endsAtFirst, PAUSE_S * secondMs)) return firstResult

  add(`${plan.container} has started again meanwhile: asking once more.`, 'warn')
  const endsAfterRestart = await countEnds(context)
  const secondResult = await look().catch(async error => {
    throw (await keepsRunning(context, endsAfterRestart, 0)) ? error : crashed(context)
  })
  if (await keepsRunning(context, endsAfterRestart, LONGER_S * secondMs)) return secondResult
  throw crashed(context)
}

/** How many times the version's container has ended. Null: nobody can tell. */
async function countEnds(context: StepContext): Promise<number | null> {
  const { container, hostPort } = context.plan
  if (hostPort === null) return null
  const format = `{{.RestartCount}} {{.State.Running}}`
  const look = `docker inspect --format ${shellQuoted(format)} ${shellQuoted(container)}`
  const { code, stdout } = await onHost(context, look, { echo: false })
  const [, restarts, running] = /^(\d+) (true|false)$/m.exec(stdout) ?? []
  if (code !== 0 || !restarts) return null
  return running === 'true' ? Number(restarts) : Number(restarts) + 1
}

/** Whether the container hasn't ended once more by the end of the pause. `endsBefore` is what `countEnds` has answered before. */
async function keepsRunning(
  context: StepContext,
  endsBefore: number | null,
  pauseMs: number,
): Promise<boolean> {
  if (endsBefore === null) return true
  const { signal } = context
  await wait(pauseMs, undefined, { signal }).catch(() => {})
  throwIfCanceled(signal)
  const ends = await countEnds(context)
  return ends === null || ends <= endsBefore
}

const crashed = ({ plan }: StepContext): StepError =>
  new StepError(
    `${plan.version} answered, and crashed right after.`,
    [`Its log on the host says why (docker logs ${plan.container}).`],
    { toolId: null },
  )
