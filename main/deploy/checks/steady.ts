// Whether a version goes on running after it has answered. Docker starts one that has crashed again in no time, and its next page
// comes as if nothing had happened.

import { setTimeout as wait } from 'node:timers/promises'
import { shellQuoted } from '../../core/process'
import { onHost } from '../host/on-host'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'

/** A program takes a moment to end, and Docker one to notice. */
const PAUSE_S = 1

/** How often its container has crashed. Null: nobody can tell. */
export async function crashesOf(context: StepContext): Promise<number | null> {
  const { container, hostPort } = context.plan
  if (hostPort === null) return null
  const format = `{{.RestartCount}} {{.State.Running}}`
  const look = `docker inspect --format ${shellQuoted(format)} ${shellQuoted(container)}`
  const { code, stdout } = await onHost(context, look, { echo: false })
  const [, count, isUp] = /^(\d+) (true|false)$/m.exec(stdout) ?? []
  return code === 0 && count ? Number(count) + Number(isUp === 'false') : null
}

/** `before`: how often it had crashed before it was asked for its pages. */
export async function mustGoOn(context: StepContext, before: number | null, secondMs: number): Promise<void> {
  if (before === null) return
  const { plan, signal } = context
  await wait(PAUSE_S * secondMs, undefined, { signal }).catch(() => {})
  throwIfCanceled(signal)
  const now = await crashesOf(context)
  if (now === null || now <= before) return
  throw new StepError(
    `${plan.version} answered, and crashed right after.`,
    [`Its log on the host says why (docker logs ${plan.container}).`],
    { toolId: null },
  )
}
