// The fifth step: makes the name lead to the proxy.

import { readProxyLogin } from '../../connectors'
import { addressesOf, resolveName } from '../dns/lookup'
import { nameInZone, pointName, recordText } from '../dns/point-name'
import { cloudflareReady, recordFor } from '../dns/records'
import { StepError } from '../steps/errors'
import { recordComment } from '../steps/names'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { setupName } from '../steps/text'
import { ensureTls } from './certificate'

/**
 * `secure` sees to the address's certificate. It gets a function that writes the DNS record, which has to lead past Cloudflare's
 * proxy while a certificate is asked for. A rollback hands in one that asks for none.
 */
export async function createDns(
  context: StepContext,
  pace: Pace = {},
  secure = ensureTls,
): Promise<StepResult> {
  const { plan, setup, add } = context
  const { hostname } = plan
  const login = await readProxyLogin()
  // Unless the setup says otherwise, the record leads to where the proxy's login is. IPv6 addresses have brackets there.
  const target = setup?.dnsTarget || (login && new URL(login.url).hostname.replace(/^\[|\]$/g, ''))
  if (!target) {
    throw new StepError('Plovin doesn’t know where the DNS record should point.', [
      `Set the DNS target in the ${setupName(context)} (Nginx Proxy Manager’s public address).`,
    ])
  }
  if (!(await cloudflareReady())) return withoutCloudflare(context, target, pace, secure)

  const writeRecord = ({ proxied }: { proxied: boolean }) =>
    pointName(context, recordFor(hostname, target, { proxied, comment: recordComment(context) }), pace)
  const { proxied, note } = await secure(context, writeRecord, pace)
  const { zone, action, record, before } = await writeRecord({ proxied })
  // Cloudflare's proxy has a certificate of its own.
  plan.https = Boolean(plan.tls) || record.proxied
  plan.elsewhere = undefined
  await context.savePlan()

  const oldRecord = action === 'updated' ? before : null
  const oldText = oldRecord ? ` (was ${oldRecord.type} ${oldRecord.content})` : ''
  add(`${recordText(hostname, record)}: ${action}${oldText}.`, 'ok')
  const tlsNote = note ?? (plan.tls ? 'TLS' : null)
  const parts = [
    `${record.type} ${nameInZone(hostname, zone)} → ${record.content}`,
    ...(record.proxied ? ['proxied'] : []),
    ...(tlsNote ? [tlsNote] : []),
  ]
  const oldContent = oldRecord ? ` (was ${oldRecord.content})` : ''
  const value = `${record.type} ${action}${oldContent}${note ? ` · ${note}` : ''}`
  const fact = { kind: 'dns', value, tone: note ? 'warning' : 'default' } as const
  return { detail: parts.join(' · '), fact, used: true }
}

/** Without Cloudflare, the user has to make the record: the address is only looked up. */
async function withoutCloudflare(
  context: StepContext,
  target: string,
  pace: Pace,
  secure: typeof ensureTls,
): Promise<StepResult> {
  const { plan, setup, add, savePlan } = context
  const { hostname } = plan
  const addresses = await resolveName(hostname)
  if (!addresses) {
    const causes = [
      'Authorize Cloudflare in Integrations so Plovin can create the record.',
      `Or create a record for ${hostname} pointing at ${target} yourself, then retry.`,
    ]
    throw new StepError(`${hostname} has no DNS record and Cloudflare isn’t connected.`, causes, {
      toolId: 'cloudflare',
    })
  }

  add(`Cloudflare isn’t connected; ${hostname} already resolves to ${addresses.join(', ')}.`, 'warn')
  const leadsToTarget = (await addressesOf(target)).some(address => addresses.includes(address))
  // With Cloudflare's proxy, which somebody else has set up, the name has Cloudflare's addresses, and leads to the target all the
  // same.
  const isElsewhere = !leadsToTarget && !setup?.proxied
  plan.elsewhere = isElsewhere ? addresses[0] : undefined
  let note: string | null = null
  if (leadsToTarget) {
    // Cloudflare's proxy isn't in between, even if the setup asks for it.
    const directContext = { ...context, setup: setup && { ...setup, proxied: false } }
    const record = { type: 'A', content: addresses[0]!, proxied: false } as const
    note = (await secure(directContext, async () => ({ record }), pace)).note
    plan.https = Boolean(plan.tls)
  } else {
    add(`${target}, where the record should lead, has another address: something else may answer.`, 'warn')
  }
  await savePlan()

  const [firstAddress] = addresses
  const tone = leadsToTarget && !note ? 'default' : 'warning'
  const fact = { kind: 'dns', value: `resolves · ${firstAddress}`, tone } as const
  const elsewhere = isElsewhere ? `, not to ${target}: what visitors see may be another server’s` : ''
  const tlsNote = note ?? (leadsToTarget && plan.tls ? 'TLS' : null)
  const detail = `Cloudflare not connected · resolves to ${firstAddress}${elsewhere}`
  return { skipped: true, detail: tlsNote ? `${detail} · ${tlsNote}` : detail, fact }
}
