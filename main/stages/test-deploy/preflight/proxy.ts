// Checks that the login for Nginx Proxy Manager works, and looks for a certificate for the test address.

import {
  type FoundCertificate,
  findCertificate,
  mayBeHidden,
  ProxyError,
  readProxyLogin,
  SEE_ALL,
  signIn,
} from '../../../connectors'
import { OS } from '../../../core/platform'
import type { StepContext } from '../../../deploy/steps/records'
import { type CheckResult, failedCheck, row } from './rows'

export interface ProxyCheck extends CheckResult {
  /** Null: there is none for the address. Undefined: the proxy couldn't be asked. */
  certificate?: FoundCertificate | null
}

export async function checkProxy({
  plan,
  signal,
}: Pick<StepContext, 'plan' | 'signal'>): Promise<ProxyCheck> {
  const login = await readProxyLogin()
  if (!login) {
    const problem = `Nginx Proxy Manager isn’t set up on ${OS.thisDevice}.`
    return failedCheck('proxy', 'Sign in to it in Integrations → Nginx Proxy Manager.', problem)
  }
  try {
    const session = await signIn(login, signal)
    const [certificate, isHidden] = await Promise.all([
      findCertificate(session, [plan.hostname], signal),
      mayBeHidden(session, plan.hostname, signal),
    ])
    const detail = `${new URL(login.url).host} · signed in`
    const warning = `${detail}, as a user who sees only their own items. If ${plan.hostname} has a proxy host already, ${SEE_ALL}.`
    const rows = [isHidden ? row('proxy', 'warn', warning) : row('proxy', 'ok', detail)]
    return { rows, certificate: certificate ?? null }
  } catch (error) {
    if (!(error instanceof ProxyError)) throw error
    const { message, network, status = 0 } = error
    // The proxy may answer again by the time its step comes, so this is only a warning.
    if (network || status >= 500) {
      return { rows: [row('proxy', 'warn', `Didn’t answer (step 4 tries again): ${message}`)] }
    }
    return failedCheck('proxy', message, `Nginx Proxy Manager: ${message}`)
  }
}
