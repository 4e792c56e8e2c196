// What a test environment is left with after a deployment that has passed: the new version, and the one before it,
// stopped, to go back to.

import { findProxyHost, readProxyLogin, signIn } from '../../connectors'
import { shellQuoted } from '../../core/process'
import { type HostContainer, isNewer, isTaken, listContainers, removeContainer } from '../host/containers'
import { onHost } from '../host/on-host'
import { keepPassed } from '../host/passed'
import { keepStack } from '../host/stack'
import type { StepContext } from '../steps/records'
import { leadsTo } from '../way-back/undo'

export interface CleanedUp {
  /** Names of containers. */
  stopped: string[]
  removed: string[]
}

/** Never throws: whatever is left is found again the next time. */
export async function cleanUp(given: StepContext): Promise<CleanedUp> {
  const done: CleanedUp = { stopped: [], removed: [] }
  const context = { ...given, add: () => {} }
  const { plan } = context
  try {
    await keepPassed(context)
    const containers = await listContainers(context)
    if (!(await isStillLive(context, containers))) return done
    if (plan.compose) done.removed.push(...(await keepStack(context, plan.compose)))
    const others = containers.filter(one => one.name !== plan.container && !isNewer(one, context))
    for (const other of others) {
      const { name, running } = other
      if (name !== plan.previous?.container) {
        await removeContainer(context, other)
        done.removed.push(name)
      } else if (running) {
        const { code } = await onHost(context, `docker stop -t 10 ${shellQuoted(name)}`)
        if (code === 0) done.stopped.push(name)
      }
    }
  } catch {
    // As said above.
  }
  return done
}

/** Somebody may have deployed meanwhile, or pointed the address back by hand. */
async function isStillLive(context: StepContext, containers: readonly HostContainer[]): Promise<boolean> {
  const { plan, signal } = context
  const { hostname, forwardHost, hostPort } = plan
  const login = await readProxyLogin()
  if (!login || hostPort === null || isTaken(containers, context, hostPort)) return false
  const host = await findProxyHost(await signIn(login, signal), hostname, signal)
  return host !== undefined && leadsTo(host, { forwardHost, forwardPort: hostPort })
}
