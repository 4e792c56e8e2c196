// Keeps a test deployment off addresses that something else answers at: pointing one at the new version would take it away from
// there.

import { findProxyHost, readProxyLogin, signIn } from '../../../connectors'
import { allContainers } from '../../../deploy/host/containers'
import { getEnvironment } from '../../../deploy/service'
import { StepError } from '../../../deploy/steps/errors'
import { isHosted } from '../record/deployments'
import type { Journey } from './context'
import { BEFORE } from './ends'

const CAUSE = 'Choose another test address in the environment setup.'
/**
 * One limit for signing in, finding the proxy host and listing the containers together, not for
 * each of them.
 */
const ASK_MS = 15_000

/** What can't be asked now has no say: the steps will tell. */
export async function mustBeTestAddress(journey: Journey): Promise<void> {
  const { r, context } = journey
  const { hostname } = context.plan
  if (!hostname) return
  const production = await getEnvironment(r.project.id, 'production')
  const url = production.ok ? production.data.url : null
  if (url && URL.canParse(url) && new URL(url).hostname.toLowerCase() === hostname)
    throw refused(`${hostname} is the address of the product itself.`)
  const problem = isHosted(context.deployment.route) ? null : await takenBy(journey).catch(() => null)
  // The catch above also swallows the error of a stopped deployment, so without this line a stop
  // would pass for "not taken".
  context.signal.throwIfAborted()
  if (problem) throw refused(problem)
}

const refused = (problem: string) => new StepError(BEFORE + problem, [CAUSE], { toolId: null })

async function takenBy({ context }: Journey): Promise<string | null> {
  const { plan, host } = context
  const login = await readProxyLogin()
  if (!login) return null
  const signal = AbortSignal.any([context.signal, AbortSignal.timeout(ASK_MS)])
  const target = await findProxyHost(await signIn(login, signal), plan.hostname, signal)
  const other = target?.domain_names.find(name => name.toLowerCase() !== plan.hostname)
  if (other) return `${other} leads to the same place as ${plan.hostname}, and would be moved along with it.`
  // A disabled entry, or one that forwards to a different machine, can't be matched with a
  // container on this host.
  if (!target?.enabled || ![plan.forwardHost, host?.host].includes(target.forward_host)) return null
  const containers = await allContainers({ ...context, signal })
  const answering = containers.find(({ running, port }) => running && port === target.forward_port)
  // The product's own container may answer there, as it does when a new version is deployed to the
  // same address.
  return answering && !answering.own ? `${plan.hostname} leads to another product’s ${answering.name}.` : null
}
