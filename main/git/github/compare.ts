// Asks GitHub how a branch stands to a commit.

import { z } from 'zod'
import { path } from '../../session'
import { readAs } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { refusal, request } from './request'

const Comparison = z.object({ status: z.string() })

/**
 * GitHub's word for how `head` stands to the commit: ahead, behind, identical or diverged. Null: GitHub lacks one of
 * them.
 */
async function compare(repository: string, head: string, commit: string): Promise<string | null> {
  const { repo, owner } = repoPath(repository)
  const range = `${commit}...${head}`
  const answer = await request('GET', repo + path`/compare/${range}?per_page=1`)
  if (answer.status === 404) return null
  if (!answer.ok) throw refusal(answer, owner)
  return readAs(Comparison, answer.body).status
}

/** Whether `head`, a branch or commit on GitHub, has this commit in its history. */
export const hasCommit = operation(
  async (repository: string, head: string, commit: string): Promise<boolean> =>
    head === commit || ['ahead', 'identical'].includes((await compare(repository, head, commit)) ?? ''),
)

/** Whether the commit is the branch's last one on GitHub. */
export const isTip = operation(
  async (repository: string, branch: string, commit: string): Promise<boolean> =>
    (await compare(repository, branch, commit)) === 'identical',
)
