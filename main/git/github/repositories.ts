// Lists and creates repositories on GitHub, and reads their files without a clone.

import { z } from 'zod'
import { ok, type Result } from '../../core/result'
import { path } from '../../session'
import { listOf, maybeText, readAs, text } from './fields'
import { operation } from './github-error'
import { allPages } from './pages'
import { repoPath } from './repo-path'
import { explain, refusal, request, requestOrThrow } from './request'
import { hasToken } from './token-store'

/** What GitHub takes as a repository's name. */
const NAME = /^[\w.-]{1,100}$/
/** In characters. */
const LONGEST_DESCRIPTION = 350

export interface GitHubRepository {
  id: string
  /** "owner/name". */
  name: string
  url: string
  defaultBranch: string | null
  private: boolean
  description: string | null
  language: string | null
  lastPushedAt: string | null
}

export interface CreatedRepository {
  fullName: string
  htmlUrl: string
  defaultBranch: string
  private: boolean
  createdAt: string
}

export interface NewRepository {
  owner: string
  name: string
  private: boolean
  description?: string
}

export interface NameCheck {
  available: boolean
  /** Why it isn't available, as a sentence. Null: it is. */
  reason: string | null
}

const Listed = z
  .object({
    id: z.number(),
    full_name: z.string().min(1),
    html_url: text(''),
    default_branch: maybeText,
    private: z.boolean().catch(false),
    description: maybeText,
    language: maybeText,
    pushed_at: maybeText,
  })
  .transform(
    (repository): GitHubRepository => ({
      id: String(repository.id),
      name: repository.full_name,
      url: repository.html_url,
      defaultBranch: repository.default_branch,
      private: repository.private,
      description: repository.description,
      language: repository.language,
      lastPushedAt: repository.pushed_at,
    }),
  )

const Created = z
  .object({
    full_name: z.string(),
    html_url: z.string(),
    default_branch: text('main'),
    private: z.boolean(),
    created_at: text(''),
  })
  .transform(
    (repository): CreatedRepository => ({
      fullName: repository.full_name,
      htmlUrl: repository.html_url,
      defaultBranch: repository.default_branch,
      private: repository.private,
      createdAt: repository.created_at,
    }),
  )

const Branch = z.object({ name: z.string() })
const Account = z.object({ login: z.string() })
const File = z.object({ type: z.literal('file'), encoding: z.literal('base64'), content: z.string() })

/** Whether a new repository can have this name. */
export async function checkName(owner: string, name: string): Promise<Result<NameCheck>> {
  const unavailable = (reason: string) => ok({ available: false, reason })
  if (!(await hasToken('github'))) {
    return unavailable('Connect GitHub in Settings → Repository providers first.')
  }
  if (!isName(name)) return unavailable('Use letters, numbers, “.”, “-” or “_” (up to 100 characters).')
  return lookUpName(owner, name)
}

const lookUpName = operation(async (owner: string, name: string): Promise<NameCheck> => {
  const answer = await request('GET', path`/repos/${owner}/${name}`)
  if (answer.status === 404) return { available: true, reason: null }
  if (answer.status >= 500) throw refusal(answer)
  const exists = `A repository with this name already exists in ${owner}. Choose another name or import it instead.`
  return { available: false, reason: answer.ok ? exists : explain(answer, owner) }
})

const isName = (name: string) => NAME.test(name) && !['.', '..'].includes(name)

/** Creates a repository with a first commit, so that it has a branch that can be cloned. */
export const createRepository = operation(
  async ({ owner, name, private: isPrivate, description }: NewRepository): Promise<CreatedRepository> => {
    const { login } = readAs(Account, (await requestOrThrow('GET', '/user')).body)
    const isOwn = login.toLowerCase() === owner.toLowerCase()
    const body = {
      name,
      private: isPrivate,
      description: description?.slice(0, LONGEST_DESCRIPTION) || undefined,
      auto_init: true,
    }
    const created = await requestOrThrow('POST', isOwn ? '/user/repos' : path`/orgs/${owner}/repos`, {
      body,
      owner,
    })
    return readAs(Created, created.body)
  },
)

/** Null: there is no such repository, or this account can't see it. */
export const findRepository = operation(
  async (owner: string, name: string): Promise<CreatedRepository | null> => {
    const answer = await request('GET', path`/repos/${owner}/${name}`)
    if (answer.status === 404) return null
    if (!answer.ok) throw refusal(answer, owner)
    return readAs(Created, answer.body)
  },
)

/** All repositories that the account can see. The one that was pushed to last comes first. */
export const listRepositories = operation(async (): Promise<GitHubRepository[]> => {
  const all = '/user/repos?affiliation=owner,collaborator,organization_member&sort=pushed'
  const repositories = listOf(Listed, await allPages(all, { maxPages: 50 }))
  // An entry can come twice: a push while the pages are read moves others to the next page.
  const seenIds = new Set<string>()
  return repositories.filter(({ id }) => {
    if (seenIds.has(id)) return false
    seenIds.add(id)
    return true
  })
})

export const listBranches = operation(async (repository: string): Promise<string[]> => {
  const { repo, owner } = repoPath(repository)
  const notFound = `GitHub can’t find ${repository}, or the connected account can’t see it.`
  const branches = await allPages(`${repo}/branches`, { maxPages: 10, owner, notFound })
  return listOf(Branch, branches).map(({ name }) => name)
})

/** The text of a file, on the branch or commit `ref`, else on the default branch. Null: there is no such file. */
export const readRepositoryFile = operation(
  async (repository: string, file: string, ref?: string): Promise<string | null> => {
    const { repo, owner } = repoPath(repository)
    const filePath = file
      .split('/')
      .map(part => path`/${part}`)
      .join('')
    const query = ref ? `?ref=${encodeURIComponent(ref)}` : ''
    const answer = await request('GET', `${repo}/contents${filePath}${query}`)
    if (answer.status === 404) return null
    if (!answer.ok) throw refusal(answer, owner)
    const { data } = File.safeParse(answer.body)
    return data ? Buffer.from(data.content, 'base64').toString() : null
  },
)
