// Whether the user's Cloudflare account has the domain of the test address.

import { within } from '../../../core/time-limit'
import { cloudflareReady, type ZoneInfo, zoneInfo } from '../../../deploy/dns/records'
import type { StepContext } from '../../../deploy/steps/records'
import { type CheckResult, failedCheck, row } from './rows'

export interface DnsCheck extends CheckResult {
  isConnected: boolean
  /** Cloudflare's SSL mode: how it reaches the proxy, as "flexible" for plain HTTP. */
  mode: ZoneInfo['mode']
}

/** Short, because the step that creates the record waits longer anyway. */
const ASK_MS = 20_000

export async function checkDns({
  plan,
  setup,
  signal,
}: Pick<StepContext, 'plan' | 'setup' | 'signal'>): Promise<DnsCheck> {
  const { hostname } = plan
  if (!(await cloudflareReady())) {
    const detail = `Not connected: ${hostname} must already point at Nginx Proxy Manager.`
    return { rows: [row('dns', 'warn', detail)], isConnected: false, mode: null }
  }
  const info = await zoneInfo(hostname, within(ASK_MS, signal))
  const answer = { isConnected: true, mode: info?.mode ?? null }
  if (!info) return { rows: [row('dns', 'warn', 'Couldn’t ask Cloudflare (step 5 tries again).')], ...answer }
  if (!info.zone) {
    const problem = `No Cloudflare zone for ${hostname} in the authorized account (authorize the account that has the domain in Integrations → Cloudflare).`
    return { ...failedCheck('dns', `No zone for ${hostname} in the authorized account.`, problem), ...answer }
  }
  // A paused zone only does without Cloudflare's proxy: its records still lead to the server.
  if (info.status && info.status !== 'active' && !info.paused) {
    const problem = `Cloudflare’s zone ${info.zone} is ${info.status}: a record for ${hostname} there would lead nobody (the domain’s name servers at the registrar must be Cloudflare’s).`
    return { ...failedCheck('dns', problem), ...answer }
  }
  const parts = [
    `Zone ${info.zone}`,
    ...(info.mode ? [`SSL mode ${info.mode}`] : []),
    setup?.proxied ? 'proxied' : 'DNS only',
  ]
  return { rows: [row('dns', 'ok', parts.join(' · '))], ...answer }
}
