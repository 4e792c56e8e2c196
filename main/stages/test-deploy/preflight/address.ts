// Checks that the test address is free. If something else answers there, the deployment would take the address away from it.

import { findProxyHost, readProxyLogin, signIn } from '../../../connectors'
import { within } from '../../../core/time-limit'
import { allContainers } from '../../../deploy/host/containers'
import { getEnvironment } from '../../../deploy/service'
import { throwIfCanceled } from '../../../deploy/steps/errors'
import type { StepContext } from '../../../deploy/steps/records'
import { isHosted } from '../record/deployments'

const CHOOSE_ANOTHER = 'Choose another test address in the environment setup.'
const ASK_MS = 15_000

/**
 * Why the address can't be used, or null. When the proxy or the host can't be asked, this check passes: the steps will fail
 * instead.
 */
export async function addressProblem(context: StepContext): Promise<string | null> {
  const { plan, project, deployment, signal } = context
  const { hostname } = plan
  if (!hostname) return null

  const production = await getEnvironment(project.id, 'production')
  const url = production.ok ? production.data.url : null
  if (url && URL.canParse(url) && new URL(url).hostname.toLowerCase() === hostname) {
    return `${hostname} is the address of the product itself. ${CHOOSE_ANOTHER}`
  }

  const problem = isHosted(deployment.route) ? null : await whoHasAddress(context).catch(() => null)
  throwIfCanceled(signal)
  return problem && `${problem} ${CHOOSE_ANOTHER}`
}

/** A sentence on what the proxy's host for this address serves besides this project. Null: nothing. */
async function whoHasAddress(context: StepContext): Promise<string | null> {
  const { plan, host } = context
  const login = await readProxyLogin()
  if (!login) return null
  const signal = within(ASK_MS, context.signal)
  const target = await findProxyHost(await signIn(login, signal), plan.hostname, signal)

  const otherName = target?.domain_names.find(name => name.toLowerCase() !== plan.hostname)
  if (otherName) {
    return `${otherName} leads to the same place as ${plan.hostname}, and would be moved along with it.`
  }

  const leadsToTestHost = target?.enabled && [plan.forwardHost, host?.host].includes(target.forward_host)
  if (!leadsToTestHost) return null

  const containers = await allContainers({ ...context, signal })
  const answering = containers.find(({ running, port }) => running && port === target.forward_port)
  return answering && !answering.isOwn
    ? `${plan.hostname} leads to another product’s ${answering.name}.`
    : null
}
