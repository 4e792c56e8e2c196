// The fifth step of a release: makes the production name lead to the proxy.

import { resolveName } from '../../../../deploy/dns/lookup'
import { recordText } from '../../../../deploy/dns/point-name'
import { cloudflareReady, zoneInfo } from '../../../../deploy/dns/records'
import { createDns } from '../../../../deploy/publish/create-dns'
import { throwIfCanceled } from '../../../../deploy/steps/errors'
import type { StepResult } from '../../../../deploy/steps/records'
import type { ReleaseContext } from '../records'

export const pointName = (context: ReleaseContext, pace = {}): Promise<StepResult> =>
  context.mode === 'rollback' ? keepName(context, pace) : createDns(context, pace)

/** In a rollback, the DNS record stays as it is if there is one: the earlier version is behind the same proxy as the live one. */
async function keepName(context: ReleaseContext, pace: object): Promise<StepResult> {
  const { plan, entry, signal, savePlan } = context
  const { hostname } = plan
  const record = (await cloudflareReady()) ? (await zoneInfo(hostname, signal))?.record : null
  throwIfCanceled(signal)
  if (record) {
    plan.https = Boolean(plan.tls) || record.proxied
    await savePlan()
    // `used`: Cloudflare was really asked, which shows that it works.
    return { detail: `${recordText(hostname, record)} · present`, used: true }
  }
  const addresses = await resolveName(hostname)
  if (addresses) return { skipped: true, detail: `${hostname} resolves to ${addresses[0]}` }
  // A rollback doesn't wait for a certificate.
  return createDns(context, pace, async () => ({ proxied: entry.config.proxied, note: null }))
}
