// Whether Nginx Proxy Manager lets the application in, and has a certificate for the test address.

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
import { blocked, type Checked, row } from './rows'

export interface CheckedProxy extends Checked {
  /** Null: it has none. Undefined: it couldn't be asked. */
  certificate?: FoundCertificate | null
}

export async function checkProxy({
  plan,
  signal,
}: Pick<StepContext, 'plan' | 'signal'>): Promise<CheckedProxy> {
  const login = await readProxyLogin()
  if (!login) {
    const problem = `Nginx Proxy Manager isn’t set up on ${OS.thisDevice}.`
    return blocked('proxy', 'Sign in to it in Integrations → Nginx Proxy Manager.', problem)
  }
  try {
    const session = await signIn(login, signal)
    const [certificate, isHidden] = await Promise.all([
      findCertificate(session, [plan.hostname], signal),
      mayBeHidden(session, plan.hostname, signal),
    ])
    const detail = `${new URL(login.url).host} · signed in`
    const hidden = `${detail}, as a user who sees only their own items. If ${plan.hostname} has a proxy host already, ${SEE_ALL}.`
    const rows = [isHidden ? row('proxy', 'warn', hidden) : row('proxy', 'ok', detail)]
    return { rows, certificate: certificate ?? null }
  } catch (error) {
    if (!(error instanceof ProxyError)) throw error
    const { message, network, status = 0 } = error
    // One that is in trouble now may be well again when its step comes.
    if (network || status >= 500) {
      return { rows: [row('proxy', 'warn', `Didn’t answer (step 4 tries again): ${message}`)] }
    }
    return blocked('proxy', message, `Nginx Proxy Manager: ${message}`)
  }
}
