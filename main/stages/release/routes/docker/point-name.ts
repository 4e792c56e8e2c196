// The fifth step: makes the production name lead to the proxy, where it does so from one release to the next.

import { resolveName } from '../../../../deploy/dns/lookup'
import { recordText } from '../../../../deploy/dns/point-name'
import { cloudflareReady, zoneInfo } from '../../../../deploy/dns/records'
import { createDns } from '../../../../deploy/publish/create-dns'
import { throwIfCanceled } from '../../../../deploy/steps/errors'
import type { StepResult } from '../../../../deploy/steps/records'
import type { ReleaseContext } from '../records'

export const pointName = (context: ReleaseContext, pace = {}): Promise<StepResult> =>
  context.mode === 'rollback' ? keepName(context, pace) : createDns(context, pace)

/** The name has led to the live version until now, and the earlier one is behind the same proxy. */
async function keepName(context: ReleaseContext, pace: object): Promise<StepResult> {
  const { plan, entry, signal, savePlan } = context
  const { hostname } = plan
  const record = (await cloudflareReady()) ? (await zoneInfo(hostname, signal))?.record : null
  throwIfCanceled(signal)
  if (record) {
    plan.https = Boolean(plan.tls) || record.proxied
    await savePlan()
    return { detail: `${recordText(hostname, record)} · present`, used: true }
  }
  const addresses = await resolveName(hostname)
  if (addresses) return { skipped: true, detail: `${hostname} resolves to ${addresses[0]}` }
  // A way back doesn't wait for a certificate.
  return createDns(context, pace, async () => ({ proxied: entry.config.proxied, note: null }))
}
