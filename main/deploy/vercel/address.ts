// The third and the fourth step: the name leads to Vercel, and there to the new deployment.

import { retry } from '../../core/retry'
import { pointAtService } from '../dns/point-at-service'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { deploymentAt } from './deployments'
import { assignWithCertificate, DNS_TARGET, type DomainStatus, ensureDomain } from './domains'
import { onVercel } from './on-vercel'

/** Seconds before each further try to get a certificate. */
const CERTIFICATE_WAITS_S = [15, 30, 45]

export const vercelDns = (context: StepContext, pace: Pace = {}): Promise<StepResult> =>
  pointAtService(context, DNS_TARGET, 'Vercel', pace)

/**
 * Claims the hostname for the project, looks up which deployment holds it now, notes that one for
 * a rollback, and only then moves the address. Without a hostname it ends as skipped, before the
 * plan's Vercel ids are even checked.
 */
export async function assignAddress(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { plan, add } = context
  const { hostname, vercel } = plan
  const { projectId, deploymentId, url, project = '' } = vercel ?? {}
  if (!hostname) {
    const where = url ? `https://${url}` : 'the Vercel URL'
    return { skipped: true, detail: `No test address: ${where} is the test URL` }
  }
  if (!vercel || !projectId || !deploymentId) {
    throw new StepError('There’s no Vercel deployment to point the address at: retry from step 2.')
  }

  const current = await onVercel(
    context,
    async connection => {
      const status = await ensureDomain(connection, projectId, hostname)
      if (!status.verified) throw unverified(hostname, project, status)
      return deploymentAt(connection, hostname)
    },
    pace,
  )
  add(`${hostname} is on ${project}.`, 'ok')
  // The times are compared as text, so both have to be in the same format. A holder with this
  // deployment's own id passes, which lets a retry go on after the address has already been moved.
  if (current && current.id !== deploymentId && (current.since ?? '') > context.deployment.createdAt) {
    throw new StepError(
      `A newer deployment has ${hostname}.`,
      ['Somebody else deployed after this one, and the newest deployment wins.'],
      { toolId: null },
    )
  }

  // Noted before the address is led elsewhere, so that it can be put back after a failure.
  if (current?.id !== deploymentId) {
    // Skipped when the address already leads here: a retry would otherwise note this very
    // deployment as the one to put back.
    await context.before({ kind: 'alias', name: hostname, before: current?.id ?? null, now: deploymentId })
  }
  await assign(context, deploymentId, pace)
  // `vercel` is the plan's own object, so this changes the plan that `savePlan` writes. It is set
  // only after `assign` has succeeded.
  vercel.alias = hostname
  await context.savePlan()
  add(`${hostname} → ${deploymentId}`, 'ok')
  return {
    detail: `${hostname} → ${url || deploymentId}`,
    fact: { kind: 'proxy', value: hostname, tone: 'default' },
    used: true,
  }
}

/** Leads the address to the deployment, once Vercel has a certificate for it. */
async function assign(context: StepContext, deploymentId: string, pace: Pace): Promise<void> {
  const { plan, signal, add } = context
  const { hostname } = plan
  const attempt = () =>
    onVercel(
      context,
      vercel => assignWithCertificate(vercel, deploymentId, hostname, line => add(line)),
      pace,
    )
  /** Why there is no certificate yet; null when the address was assigned. */
  const problem = await retry(attempt, {
    signal,
    // `count` is 1 after the first answer, so three waits allow four tries: after 15, 30 and 45
    // seconds, 90 in all. The fourth answer finds no wait left, and null ends the tries with that
    // last problem as the result. Failures that are thrown don't come through here.
    afterAnswer(problem, count) {
      const seconds = CERTIFICATE_WAITS_S[count - 1]
      if (!problem || !seconds) return null
      add(`Not issued yet (${problem.message}): asking again in ${seconds} s…`)
      return seconds * (pace.secondMs ?? 1000)
    },
  })
  if (!problem) return
  // A canceled run can still have a problem from its last try. It has to end as canceled, not as a
  // certificate that Vercel couldn't issue.
  throwIfCanceled(signal)
  const message = `Vercel couldn’t issue a certificate for ${hostname}: ${problem.message}`
  throw new StepError(message, certificateCauses(hostname), { toolId: 'vercel' })
}

const certificateCauses = (hostname: string) => [
  `The record ${hostname} → ${DNS_TARGET} may still be propagating: retry in a few minutes.`,
  'A CAA record on the domain may not allow Let’s Encrypt (letsencrypt.org).',
  'Cloudflare’s proxy (orange cloud) on the record keeps Vercel from answering the challenge: it must be DNS only.',
]

/**
 * Each record that Vercel still asks for becomes a cause that tells the user what to add. The
 * general causes are given only when Vercel lists none.
 */
function unverified(hostname: string, project: string, { verification }: DomainStatus): StepError {
  const causes = verification.map(
    ({ type, domain, value }) => `Add a ${type} record ${domain} = ${value}, then retry.`,
  )
  const defaultCauses = [
    `The CNAME ${hostname} → ${DNS_TARGET} may still be propagating: retry in a minute.`,
    'The name may be in use by another Vercel team.',
  ]
  const message = `Vercel hasn’t verified ${hostname} for ${project} yet.`
  return new StepError(message, causes.length ? causes : defaultCauses, { toolId: null })
}
