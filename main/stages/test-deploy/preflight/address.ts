// Keeps a test deployment off addresses that something else answers at: pointing one at the new version would take it away from
// there.

import { findProxyHost, readProxyLogin, signIn } from '../../../connectors'
import { within } from '../../../core/time-limit'
import { allContainers } from '../../../deploy/host/containers'
import { getEnvironment } from '../../../deploy/service'
import { throwIfCanceled } from '../../../deploy/steps/errors'
import type { StepContext } from '../../../deploy/steps/records'
import { isHosted } from '../record/deployments'

const OTHERWISE = 'Choose another test address in the environment setup.'
const ASK_MS = 15_000

/** Null: nothing speaks against it. What can't be asked now has no say: the steps will tell. */
export async function addressProblem(context: StepContext): Promise<string | null> {
  const { plan, project, deployment, signal } = context
  const { hostname } = plan
  if (!hostname) return null
  const production = await getEnvironment(project.id, 'production')
  const url = production.ok ? production.data.url : null
  if (url && URL.canParse(url) && new URL(url).hostname.toLowerCase() === hostname) {
    return `${hostname} is the address of the product itself. ${OTHERWISE}`
  }
  const problem = isHosted(deployment.route) ? null : await takenBy(context).catch(() => null)
  throwIfCanceled(signal)
  return problem && `${problem} ${OTHERWISE}`
}

async function takenBy(context: StepContext): Promise<string | null> {
  const { plan, host } = context
  const login = await readProxyLogin()
  if (!login) return null
  const signal = within(ASK_MS, context.signal)
  const target = await findProxyHost(await signIn(login, signal), plan.hostname, signal)
  const other = target?.domain_names.find(name => name.toLowerCase() !== plan.hostname)
  if (other) return `${other} leads to the same place as ${plan.hostname}, and would be moved along with it.`
  if (!target?.enabled || ![plan.forwardHost, host?.host].includes(target.forward_host)) return null
  const containers = await allContainers({ ...context, signal })
  const answering = containers.find(({ running, port }) => running && port === target.forward_port)
  return answering && !answering.own ? `${plan.hostname} leads to another product’s ${answering.name}.` : null
}
