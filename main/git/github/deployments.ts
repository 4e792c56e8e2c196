// Where a commit was deployed to, as its workflow has told GitHub.

import { z } from 'zod'
import { mayPass } from '../../core/may-pass'
import { listOf, maybeText, text } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { must, refusal, request } from './request'

/** What the environments of each kind are called. */
const NAMES: Record<string, RegExp> = {
  production: /prod/i,
  test: /test|preview|staging|stage/i,
}

const Deployment = z.object({ id: z.number(), environment: text('') })
const Status = z.object({ environment_url: maybeText, target_url: maybeText })

/** GitHub Actions gives the log of the job that has deployed as the target. */
const LOG = /\/actions\/runs\/\d+/

/**
 * The address of an environment of the wanted kind, else that of the newest one that has any. What is there for tests is never taken for
 * production.
 */
export const deploymentEnvironmentUrl = operation(
  async (repository: string, sha: string, prefer: string): Promise<string | null> => {
    const { repo, owner } = repoPath(repository)
    const query = `sha=${encodeURIComponent(sha)}&per_page=15`
    const { body } = await must('GET', `${repo}/deployments?${query}`, { owner })
    const deployments = listOf(Deployment, body)
    const wanted = deployments.filter(({ environment }) => NAMES[prefer]?.test(environment))
    const others = deployments.filter(
      ({ environment }) => prefer !== 'production' || !NAMES.test?.test(environment),
    )
    for (const { id } of new Set([...wanted, ...others])) {
      const answer = await request('GET', `${repo}/deployments/${id}/statuses?per_page=10`)
      if (!answer.ok && mayPass(refusal(answer))) throw refusal(answer, owner)
      const urls = listOf(Status, answer.body).map(
        status => status.environment_url || status.target_url || '',
      )
      const url = urls.find(
        address => /^https?:\/\//i.test(address) && URL.canParse(address) && !LOG.test(address),
      )
      if (url) return url.replace(/\/+$/, '')
    }
    return null
  },
)
