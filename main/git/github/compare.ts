import { z } from 'zod'
import { path } from '../../session'
import { readAs } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { refusal, request } from './request'

const Comparison = z.object({ status: z.string() })

/** How `head` stands to a commit; null when GitHub lacks one of them. */
async function compare(repository: string, head: string, commit: string): Promise<string | null> {
  const { repo, owner } = repoPath(repository)
  const answer = await request('GET', repo + path`/compare/${`${commit}...${head}`}?per_page=1`)
  if (answer.status === 404) return null
  if (!answer.ok) throw refusal(answer, owner)
  return readAs(Comparison, answer.body).status
}

/** Whether GitHub has a commit, and `head` builds on it. */
export const hasCommit = operation(
  async (repository: string, head: string, commit: string): Promise<boolean> =>
    head === commit || ['ahead', 'identical'].includes((await compare(repository, head, commit)) ?? ''),
)

/** Whether nobody has pushed anything to the branch since the commit. */
export const isTip = operation(
  async (repository: string, branch: string, commit: string): Promise<boolean> =>
    (await compare(repository, branch, commit)) === 'identical',
)
