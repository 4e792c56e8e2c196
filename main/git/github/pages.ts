// Reads a list that GitHub gives out in pages.

import { GitHubError } from './github-error'
import { type GitHubAnswer, lastPage, refusal, request } from './request'

const PARALLEL_PAGES = 5

interface PagesOptions {
  /** What comes after these is left out. */
  maxPages: number
  owner?: string
  /** The sentence for a list that GitHub doesn't find. */
  notFound?: string
}

export async function allPages(
  path: string,
  { maxPages, owner, notFound }: PagesOptions,
): Promise<unknown[]> {
  const read = async (page: number) => {
    const answer = await request('GET', `${path}${path.includes('?') ? '&' : '?'}per_page=100&page=${page}`)
    if (answer.ok) return answer
    if (answer.status === 404 && notFound) throw new GitHubError('not_found', notFound)
    throw refusal(answer, owner)
  }
  const first = await read(1)
  const last = Math.min(lastPage(first.headers), maxPages)
  const answers: GitHubAnswer[] = [first]
  for (let page = 2; page <= last; page += PARALLEL_PAGES) {
    const batch = Array.from({ length: Math.min(PARALLEL_PAGES, last - page + 1) }, (_, at) => page + at)
    answers.push(...(await Promise.all(batch.map(read))))
  }
  return answers.flatMap(({ body }) => (Array.isArray(body) ? body : []))
}
