// Tells whether visitors of the test address will get HTTPS.

import type { StepContext } from '../../../deploy/steps/records'
import type { DnsCheck } from './dns'
import type { ProxyCheck } from './proxy'
import { type CheckResult, row } from './rows'

interface TlsCheck extends CheckResult {
  /** As far as can be told before the address is published. */
  https: boolean
}

/** `mode` is Cloudflare's SSL mode: how visitors reach Cloudflare, and how it reaches the proxy. */
export function checkTls(
  { plan, setup }: Pick<StepContext, 'plan' | 'setup'>,
  { certificate }: Pick<ProxyCheck, 'certificate'>,
  { isConnected, mode }: Pick<DnsCheck, 'isConnected' | 'mode'>,
): TlsCheck {
  const { hostname } = plan
  // The proxy couldn't be asked for one. Its own check says so, and nothing speaks against HTTPS.
  if (certificate === undefined) return { rows: [], https: true }
  if (certificate) {
    return { rows: [row('tls', 'ok', `Certificate “${certificate.name}” covers ${hostname}`)], https: true }
  }
  if (setup?.proxied && (mode === 'flexible' || mode === 'off')) {
    const detail = `Cloudflare reaches the origin over HTTP (${mode}): no certificate needed`
    return { rows: [row('tls', 'ok', detail)], https: mode === 'flexible' }
  }
  if (isConnected) {
    const detail = `No certificate for ${hostname} yet: step 5 issues one with Let’s Encrypt`
    return { rows: [row('tls', 'fixed', detail)], https: true }
  }
  // This computer can't ask Cloudflare, but by the setup the address goes through it: then visitors get HTTPS from there.
  if (setup?.proxied) return { rows: [], https: true }
  // A certificate is only issued with the help of Cloudflare.
  const detail = `No certificate for ${hostname}: it’s served over HTTP. Add one in Nginx Proxy Manager.`
  return { rows: [row('tls', 'warn', detail)], https: false }
}
