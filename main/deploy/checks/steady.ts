// Whether a version goes on running after it has answered. Docker starts one that has crashed again in no time, and its next page
// comes as if nothing had happened.

import { setTimeout as wait } from 'node:timers/promises'
import { shellQuoted } from '../../core/process'
import { onHost } from '../host/on-host'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'

/** A program takes a moment to end, and Docker one to notice. */
const PAUSE_S = 1
/** Seconds until the next look at a program that has already ended once. */
const LONGER_S = 5

/**
 * What `look` finds. A program may start again a single time, to take over its settings, say: it is looked at once more. One that
 * crashes after its pages does so again.
 */
export async function whileItRuns<T>(
  context: StepContext,
  look: () => Promise<T>,
  secondMs: number,
): Promise<T> {
  const { plan, add } = context
  const before = await endsOf(context)
  const found = await look()
  if (await goesOn(context, before, PAUSE_S * secondMs)) return found
  add(`${plan.container} has started again meanwhile: asking once more.`, 'warn')
  const since = await endsOf(context)
  const again = await look().catch(async error => {
    throw (await goesOn(context, since, 0)) ? error : crashed(context)
  })
  if (await goesOn(context, since, LONGER_S * secondMs)) return again
  throw crashed(context)
}

/** How often its container has ended. Null: nobody can tell. */
async function endsOf(context: StepContext): Promise<number | null> {
  const { container, hostPort } = context.plan
  if (hostPort === null) return null
  const format = `{{.RestartCount}} {{.State.Running}}`
  const look = `docker inspect --format ${shellQuoted(format)} ${shellQuoted(container)}`
  const { code, stdout } = await onHost(context, look, { echo: false })
  const [, count, isUp] = /^(\d+) (true|false)$/m.exec(stdout) ?? []
  return code === 0 && count ? Number(count) + Number(isUp === 'false') : null
}

async function goesOn(context: StepContext, before: number | null, pauseMs: number): Promise<boolean> {
  if (before === null) return true
  const { signal } = context
  await wait(pauseMs, undefined, { signal }).catch(() => {})
  throwIfCanceled(signal)
  const now = await endsOf(context)
  return now === null || now <= before
}

const crashed = ({ plan }: StepContext): StepError =>
  new StepError(
    `${plan.version} answered, and crashed right after.`,
    [`Its log on the host says why (docker logs ${plan.container}).`],
    { toolId: null },
  )
