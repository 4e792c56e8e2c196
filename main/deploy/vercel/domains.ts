// The addresses of Vercel's deployments.

import { z } from 'zod'
import { isObject } from '../../../common/texts'
import { isNotFound, LONG_CALL_MS, type Vercel, VercelError } from './client'

export { VERCEL_CNAME as DNS_TARGET } from '../../core/bridge/test-deploy'

export interface DomainStatus {
  verified: boolean
  /** The records that Vercel wants to see first. */
  verification: { type: string; domain: string; value: string }[]
}

const Verification = z.object({ type: z.string(), domain: z.string(), value: z.string() })

function statusIn(answer: unknown): DomainStatus {
  const { verified, verification } = isObject(answer) ? answer : {}
  const records = Array.isArray(verification) ? verification : []
  return {
    verified: verified !== false,
    verification: records.flatMap(record => Verification.safeParse(record).data ?? []),
  }
}

/** Gives the name to Vercel's project, and has Vercel check once more whether the name may be the project's. */
export async function ensureDomain(vercel: Vercel, projectId: string, name: string): Promise<DomainStatus> {
  const domain = { idOrName: projectId, domain: name }
  const answer = await vercel.call('get_project_domain', domain).catch(error => {
    if (!isNotFound(error)) throw error
    return vercel.call('add_project_domain', { idOrName: projectId, requestBody: { name } })
  })
  const status = statusIn(answer)
  if (status.verified) return status
  return vercel.call('verify_project_domain', domain).then(statusIn, () => status)
}

export const assignAlias = (vercel: Vercel, deploymentId: string, alias: string): Promise<unknown> =>
  vercel.call('assign_alias', { id: deploymentId, requestBody: { alias } })

const lacksCertificate = (error: unknown): error is VercelError =>
  error instanceof VercelError &&
  (error.code === 'cert_missing' || /cert_missing|missing an? SSL certificate/i.test(error.message))

/**
 * Leads the address to the deployment, and asks for a certificate if there is none. Answers null when that is done, or why there
 * is no certificate yet: it may be there in a moment.
 */
export async function assignWithCertificate(
  vercel: Vercel,
  deploymentId: string,
  alias: string,
  log: (text: string) => void,
): Promise<VercelError | null> {
  const assign = () =>
    assignAlias(vercel, deploymentId, alias).then(
      () => null,
      error => {
        if (lacksCertificate(error)) return error
        throw error
      },
    )
  if (!(await assign())) return null
  if (!(await vercel.tools()).includes('issue_cert')) {
    throw new VercelError(
      `Vercel has no certificate for ${alias} yet, and its MCP server doesn’t offer issue_cert.`,
      {
        causes: [
          `Open ${alias} in the project’s Domains on Vercel: it issues one once the record resolves. Then retry.`,
        ],
        code: 'cert_missing',
      },
    )
  }
  log(`Vercel has no certificate for ${alias} yet: issuing one…`)
  try {
    await vercel.call('issue_cert', { requestBody: { cns: [alias] } }, LONG_CALL_MS)
  } catch (error) {
    // Vercel itself has refused, perhaps only for now. That it can't be reached or lets nobody in says nothing about the certificate.
    if (error instanceof VercelError && !error.network && !error.grant) return error
    throw error
  }
  log(`Certificate issued for ${alias}.`)
  return assign()
}
