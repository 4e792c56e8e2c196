// Reads a list that GitHub gives out in pages.

import { GitHubError } from './github-error'
import { type GitHubAnswer, lastPage, refusal, request } from './request'

const PARALLEL_PAGES = 5

interface PagesOptions {
  /** Later pages aren't read. */
  maxPages: number
  /** The user or organization that the repository belongs to, for the sentence about a refusal. */
  owner?: string
  /** What the user is told when GitHub doesn't find the list. */
  notFound?: string
}

/** All entries of the list. `path` may have a query already. */
export async function allPages(
  path: string,
  { maxPages, owner, notFound }: PagesOptions,
): Promise<unknown[]> {
  const start = path + (path.includes('?') ? '&' : '?')
  const readPage = async (page: number) => {
    const answer = await request('GET', `${start}per_page=100&page=${page}`)
    if (answer.ok) return answer
    if (answer.status === 404 && notFound) throw new GitHubError('not_found', notFound)
    throw refusal(answer, owner)
  }

  const first = await readPage(1)
  const last = Math.min(lastPage(first.headers), maxPages)
  const answers: GitHubAnswer[] = [first]
  for (let page = 2; page <= last; page += PARALLEL_PAGES) {
    const batch = Array.from(
      { length: Math.min(PARALLEL_PAGES, last - page + 1) },
      (_, index) => page + index,
    )
    answers.push(...(await Promise.all(batch.map(readPage))))
  }
  return answers.flatMap(({ body }) => (Array.isArray(body) ? body : []))
}
