// Finds the address that a commit was deployed to, as its workflow has reported it to GitHub.

import { z } from 'zod'
import { mayPass } from '../../core/may-pass'
import { listOf, maybeText, text } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { refusal, request, requestOrThrow } from './request'

/** By the kind of environment, what its name has in it: people call one "Production" or "my-app-prod". */
const ENVIRONMENT_NAMES: Record<string, RegExp> = {
  production: /prod/i,
  test: /test|preview|staging|stage/i,
}

const Deployment = z.object({ id: z.number(), environment: text('') })
const Status = z.object({ environment_url: maybeText, target_url: maybeText })

/** GitHub Actions reports the page with the job's log as the address, when the workflow names none. */
const JOB_LOG = /\/actions\/runs\/\d+/

/**
 * The address of an environment of the preferred kind ("production" or "test"), else of the newest deployment that has
 * one. A test environment is never taken for production. Null: there is no address.
 */
export const deploymentEnvironmentUrl = operation(
  async (repository: string, sha: string, prefer: string): Promise<string | null> => {
    const { repo, owner } = repoPath(repository)
    const query = `sha=${encodeURIComponent(sha)}&per_page=15`
    const { body } = await requestOrThrow('GET', `${repo}/deployments?${query}`, { owner })

    const deployments = listOf(Deployment, body)
    const preferred = deployments.filter(({ environment }) => ENVIRONMENT_NAMES[prefer]?.test(environment))
    const acceptable = deployments.filter(
      ({ environment }) => prefer !== 'production' || !ENVIRONMENT_NAMES.test?.test(environment),
    )

    // A set names each deployment once, the preferred ones first.
    for (const { id } of new Set([...preferred, ...acceptable])) {
      const answer = await request('GET', `${repo}/deployments/${id}/statuses?per_page=10`)
      // A deployment that can't be read is passed over, as another one may have the address. But when GitHub is only
      // out of reach for now, the caller has to try again.
      if (!answer.ok && mayPass(refusal(answer))) throw refusal(answer, owner)

      const urls = listOf(Status, answer.body).map(
        status => status.environment_url || status.target_url || '',
      )
      const url = urls.find(
        address => /^https?:\/\//i.test(address) && URL.canParse(address) && !JOB_LOG.test(address),
      )
      if (url) return url.replace(/\/+$/, '')
    }
    return null
  },
)
