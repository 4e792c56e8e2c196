// Points the address of an environment at the service that hosts the product.

import { StepError } from '../steps/errors'
import { recordComment } from '../steps/names'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { nameInZone, pointName, recordText } from './point-name'
import { cloudflareReady, recordFor } from './records'

/** `target` is the service's name for the record, and `service` what people call it: "Vercel" */
export async function pointAtService(
  context: StepContext,
  target: string,
  service: string,
  pace: Pace = {},
): Promise<StepResult> {
  const { plan, tools, add } = context
  const { hostname } = plan
  // Without a hostname the step is skipped, not failed, and Cloudflare isn't asked at all.
  if (!hostname) return { skipped: true, detail: 'No test address set up: nothing to point' }
  // The deployment can go on without Cloudflare: the warning tells which record to make by hand.
  if (!tools.includes('cloudflare')) {
    add(`Cloudflare isn’t on this stage: point ${hostname} at ${target} in your DNS.`, 'warn')
    return {
      skipped: true,
      detail: `${hostname} → ${target} is up to your DNS (Cloudflare isn’t on this stage)`,
    }
  }
  // Here Cloudflare is on the stage but has no grant. That ends the step before `pointName` makes
  // any request.
  if (!(await cloudflareReady())) {
    const causes = [
      'Authorize Cloudflare in Integrations so Plovin can create it.',
      `Or create CNAME ${hostname} → ${target} yourself, and take Cloudflare off the stage.`,
    ]
    const message = `${hostname} needs a DNS record and Cloudflare isn’t authorized.`
    throw new StepError(message, causes, { toolId: 'cloudflare' })
  }

  // `recordFor` cuts the comment at 100 characters, so the service at its end is what a long one
  // loses first.
  const comment = `${recordComment(context)} (${service})`
  const request = recordFor(hostname, target, { proxied: false, comment })
  const { zone, action, record, before } = await pointName(context, request, pace)
  let value = `${record.type} ${action}`
  if (action === 'updated' && before) {
    const proxied = before.proxied ? ', proxied' : ''
    value += ` (was ${before.content})`
    add(`${recordText(hostname, record)}: ${action} (was ${before.type} ${before.content}${proxied}).`, 'ok')
  } else {
    add(`${recordText(hostname, record)}: ${action}.`, 'ok')
  }
  return {
    detail: `${record.type} ${nameInZone(hostname, zone)} → ${record.content}`,
    // What the stage's screen tells of the DNS record.
    fact: { kind: 'dns', value, tone: 'default' },
    used: true,
  }
}
