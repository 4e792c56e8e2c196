// The last step: checks that the deployment answers, even if Vercel protects it from visitors.

import { hostedSmokeTest, type Pass } from '../checks/hosted-smoke-test'
import type { HttpCheckResult } from '../checks/http-check'
import { StepError } from '../steps/errors'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { onVercel } from './on-vercel'
import { ensureBypass } from './projects'

type Causes = (result: HttpCheckResult, passed: boolean, hostname: string) => string[]

export async function vercelSmokeTest(
  context: StepContext,
  pace: Pace = {},
  causes: Causes = smokeCauses,
): Promise<StepResult> {
  const { hostname, vercel } = context.plan
  const host = hostname || vercel?.url
  if (!host) throw new StepError('There’s no URL to test: retry from step 2.')
  return hostedSmokeTest(context, `https://${host}`, {
    causes: (result, passed) => causes(result, passed, hostname),
    findPass: () => findPass(context, pace),
    mark: { header: 'x-vercel-id', service: 'Vercel' },
    ...pace,
  })
}

/** What lets the smoke test past Vercel's protection. Null: there is no way past it. */
export async function findPass(context: StepContext, pace: Pace = {}): Promise<Pass | null> {
  const projectId = context.plan.vercel?.projectId
  if (!projectId) return null
  context.add(
    'Vercel Authentication protects the deployment: using the project’s automation bypass (the protection stays on).',
  )
  const secret = await onVercel(context, vercel => ensureBypass(vercel, projectId), pace)
  if (!secret) return null
  const headers = { 'x-vercel-protection-bypass': secret }
  return {
    headers,
    pageUrl(address) {
      const url = new URL(address)
      // A page also loads scripts and images, without these parameters. So Vercel is asked to set a cookie, which lets them
      // through.
      for (const [name, value] of Object.entries({ ...headers, 'x-vercel-set-bypass-cookie': 'true' })) {
        url.searchParams.set(name, value)
      }
      return url.href
    },
  }
}

/** `passed`: the smoke test had a pass for Vercel's protection. */
export function smokeCauses(
  { status, trouble }: Pick<HttpCheckResult, 'status' | 'trouble'>,
  passed: boolean,
  hostname: string,
): string[] {
  if (status === 401 || status === 403) {
    return [
      passed
        ? 'A password or another protection guards the deployment, and the automation bypass didn’t pass it.'
        : 'Vercel Authentication protects the deployment and Plovin couldn’t get the project’s automation bypass.',
    ]
  }
  if (status === 404) {
    return [
      'The app has no page at this path (check the smoke paths in the setup).',
      'The build’s output directory is wrong for the framework (Vercel’s project settings).',
    ]
  }
  if (status !== null && status >= 500) {
    return [
      'The app fails on Vercel: open the deployment’s runtime logs on Vercel.',
      'A variable the app needs is missing (the setup’s variables go to the project as preview variables).',
    ]
  }
  if (status !== null || !hostname || !trouble) return []
  return [
    `Vercel is still issuing the certificate for ${hostname}, or the CNAME hasn’t propagated: retry in a minute.`,
  ]
}
