import { z } from 'zod'
import { path } from '../../session'
import { readAs } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { refusal, request } from './request'

const Comparison = z.object({ status: z.string() })

/** Whether GitHub has a commit, and `head` builds on it. */
export const hasCommit = operation(
  async (repository: string, head: string, commit: string): Promise<boolean> => {
    if (head === commit) return true
    const { repo, owner } = repoPath(repository)
    const answer = await request('GET', repo + path`/compare/${`${commit}...${head}`}?per_page=1`)
    if (answer.status === 404) return false
    if (!answer.ok) throw refusal(answer, owner)
    return ['ahead', 'identical'].includes(readAs(Comparison, answer.body).status)
  },
)
