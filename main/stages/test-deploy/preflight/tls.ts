// Whether visitors of the test address get HTTPS.

import type { StepContext } from '../../../deploy/steps/records'
import type { CheckedDns } from './dns'
import type { CheckedProxy } from './proxy'
import { type Checked, row } from './rows'

interface CheckedTls extends Checked {
  /** As far as can be told before the address is published. */
  https: boolean
}

export function checkTls(
  { plan, setup }: Pick<StepContext, 'plan' | 'setup'>,
  { certificate }: Pick<CheckedProxy, 'certificate'>,
  { isConnected, mode }: Pick<CheckedDns, 'isConnected' | 'mode'>,
): CheckedTls {
  const { hostname } = plan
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
  // Whether Cloudflare stands before it all the same, only the user knows.
  if (setup?.proxied) return { rows: [], https: true }
  // Without Cloudflare nobody has one issued.
  const detail = `No certificate for ${hostname}: it’s served over HTTP. Add one in Nginx Proxy Manager.`
  return { rows: [row('tls', 'warn', detail)], https: false }
}
