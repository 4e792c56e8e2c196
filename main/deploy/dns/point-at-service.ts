// Points the address of an environment at whoever hosts it.

import { StepError } from '../steps/errors'
import { recordComment } from '../steps/names'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { nameInZone, pointName, recordText } from './point-name'
import { cloudflareReady, recordFor } from './records'

export async function pointAtService(
  context: StepContext,
  target: string,
  service: string,
  pace: Pace = {},
): Promise<StepResult> {
  const { plan, tools, add } = context
  const { hostname } = plan
  if (!hostname) return { skipped: true, detail: 'No test address set up: nothing to point' }
  if (!tools.includes('cloudflare')) {
    add(`Cloudflare isn’t on this stage: point ${hostname} at ${target} in your DNS.`, 'warn')
    return {
      skipped: true,
      detail: `${hostname} → ${target} is up to your DNS (Cloudflare isn’t on this stage)`,
    }
  }
  if (!(await cloudflareReady())) {
    const causes = [
      'Authorize Cloudflare in Integrations so Plovin can create it.',
      `Or create CNAME ${hostname} → ${target} yourself, and take Cloudflare off the stage.`,
    ]
    const message = `${hostname} needs a DNS record and Cloudflare isn’t authorized.`
    throw new StepError(message, causes, { toolId: 'cloudflare' })
  }
  const want = recordFor(hostname, target, false, `${recordComment(context)} (${service})`)
  const { zone, action, record, before } = await pointName(context, want, pace)
  const was = action === 'updated' && before
  add(
    `${recordText(hostname, record)}: ${action}${was ? ` (was ${was.type} ${was.content}${was.proxied ? ', proxied' : ''})` : ''}.`,
    'ok',
  )
  const value = `${record.type} ${action}${was ? ` (was ${was.content})` : ''}`
  return {
    detail: `${record.type} ${nameInZone(hostname, zone)} → ${record.content}`,
    fact: { kind: 'dns', value, tone: 'default' },
    used: true,
  }
}
