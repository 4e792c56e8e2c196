// Points a name somewhere as a step of a deployment does it: with several tries, and with errors that say what the user can do.

import { OS } from '../../core/platform'
import { type StepCode, StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { type Pace, withRetry } from '../steps/retry'
import type { DnsRecord } from '../way-back/records'
import { DnsError } from './execute'
import { type DnsRecordRequest, type EnsuredRecord, ensureRecord } from './records'

const toolId = 'cloudflare'

/**
 * Returns only when the record stands as requested. `ensureRecord` reports a refusal as a result
 * and throws for failed calls; both leave here as a `StepError`, but only the thrown ones can be
 * tried again.
 */
export async function pointName(
  context: StepContext,
  request: DnsRecordRequest,
  pace: Pace = {},
): Promise<Extract<EnsuredRecord, { ok: true }>> {
  const { signal, add } = context
  // Taken before the first try, so the latency in the error covers all tries and the waits between
  // them.
  const started = performance.now()
  // Each try looks the record up afresh. If a write went through and only its answer was lost, the
  // next try finds the record "present" and leaves it alone.
  const ensure = () =>
    ensureRecord(request, {
      signal,
      onCall: call => add(call, 'cmd'),
      // `ensureRecord` awaits this before it writes, so a record isn't changed unless its earlier
      // state has been noted down.
      before: change => context.before(change),
    })
  // `pace` is spread last, so what the caller sets there wins over these options.
  const result = await withRetry(context, ensure, {
    transient: error => error instanceof DnsError && error.network,
    onFirstError: error => add(`Error: ${(error as Error).message}`, 'error'),
    ...pace,
  }).catch(error => {
    // Has to come first: a call that was cut off by canceling may end in a `DnsError` too, and
    // would be told as a failure of Cloudflare.
    throwIfCanceled(signal)
    // Errors of another kind, such as one thrown while noting down the change, pass through as
    // they are.
    if (!(error instanceof DnsError)) throw error
    const latencyMs = Math.round(performance.now() - started)
    throw new StepError(error.message, [causeOf(error)], {
      toolId,
      unreachable: error.network,
      latencyMs,
      code: stepCodeOf(error),
    })
  })
  if (result.ok) return result
  throw refused(request.hostname, result, add)
}

/**
 * A lost grant is looked at before the network, in the same order as in `causeOf`, so that code
 * and advice agree.
 */
function stepCodeOf({ grant, network }: DnsError): StepCode | undefined {
  if (grant) return 'dns_account'
  if (network) return 'dns_away'
  return undefined
}

function causeOf({ grant, network, permission }: DnsError): string {
  if (grant) return 'Authorize Cloudflare again in Integrations (the grant expired or was revoked).'
  if (network) {
    return `Cloudflare’s MCP server didn’t answer: check ${OS.thisDevice}’s connection, then retry.`
  }
  return permission
    ? 'The authorization may lack DNS edit permission for this zone: authorize Cloudflare again and grant it.'
    : 'Cloudflare doesn’t take the record as it is: look at the name’s records there (DNS → Records), and at the DNS target in the setup.'
}

/** The error for a record that can't be made or changed as things are at Cloudflare. */
function refused(
  hostname: string,
  { reason, zone, records }: Extract<EnsuredRecord, { ok: false }>,
  add: StepContext['add'],
): StepError {
  if (reason === 'no_zone') {
    const causes = [
      'The domain is in another Cloudflare account: authorize that one in Integrations → Cloudflare.',
      'The authorization didn’t grant DNS access to this zone.',
    ]
    return new StepError(`No Cloudflare zone for ${hostname} in the authorized account.`, causes, {
      toolId,
      code: 'dns_account',
    })
  }
  // `findZone` prefers an active zone among the candidate domains, so this means that it found
  // none but this one or others like it. A paused zone counts as active.
  if (reason === 'inactive') {
    const causes = [
      `The name servers of ${zone} aren’t Cloudflare’s: set them at its registrar (Cloudflare → Overview says which).`,
    ]
    return new StepError(
      `Cloudflare’s zone ${zone} isn’t active: a record for ${hostname} there would lead nobody.`,
      causes,
      { toolId, code: 'dns_account' },
    )
  }
  // Only "several" is left. The log gets one line for each record, so the user can see which ones
  // to remove.
  for (const record of records) add(recordText(hostname, record))
  return new StepError(
    `${hostname} has ${records.length} A/AAAA/CNAME records in ${zone}; Plovin won’t pick one.`,
    ['Remove the extra records in Cloudflare (Plovin never deletes records it didn’t create), then retry.'],
    { toolId },
  )
}

/** "A shop.example.com → 203.0.113.10 (proxied)" */
export const recordText = (name: string, { type, content, proxied }: DnsRecord): string =>
  `${type} ${name} → ${content}${proxied ? ' (proxied)' : ''}`

/** "shop.test" for "shop.test.example.com" in the zone "example.com" */
export const nameInZone = (hostname: string, zone: string): string =>
  hostname === zone ? hostname : hostname.slice(0, -zone.length - 1)
