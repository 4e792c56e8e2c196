// What the parts of the GitHub double share: who may come in, the repositories, and the answers that a test has
// planned.

import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import type { Plans } from '../plans'
import { type Files, Repository } from './repository'

/**
 * What a call gets in place of its usual answer.
 * - "hang": no answer ever.
 * - "break": the connection closes, with git in the middle of the answer, otherwise before it.
 * - "lose": what is asked for is done, but the connection closes without an answer. Git gets its usual answer.
 */
export type PlannedAnswer =
  { status?: number; body?: unknown; headers?: Record<string, string> } | 'hang' | 'break' | 'lose'

export interface IssuedToken {
  access_token: string
  token_type: 'bearer'
  scope: string
  refresh_token: string
  expires_in: number
  refresh_token_expires_in: number
}

export const CLIENT_ID = 'Iv1.0123456789abcdef'

/** What a token may be allowed. GitHub has more of them, and passes over words that it doesn't know. */
export const SCOPES: readonly string[] = ['read:org', 'read:user', 'repo', 'workflow']

export class GitHubState {
  readonly user = { login: 'ana', name: 'Ana Souza' }
  readonly organizations = ['acme']
  readonly repositories: Repository[] = []
  /** Repositories that were renamed or given away, by their old full names in lower case. */
  readonly moved = new Map<string, Repository>()
  /** An expired token can still be renewed. */
  tokens: { token: string; refresh: string; expired: boolean; scopes: readonly string[] }[] = []

  constructor(
    readonly folder: string,
    readonly log: string,
    readonly plans: Plans<PlannedAnswer>,
  ) {}

  issueToken(scopes: readonly string[] = SCOPES): IssuedToken {
    const token = `gho_${randomBytes(18).toString('hex')}`
    const refresh = `ghr_${randomBytes(18).toString('hex')}`
    this.tokens.push({ token, refresh, expired: false, scopes })
    return {
      access_token: token,
      token_type: 'bearer',
      scope: scopes.join(','),
      refresh_token: refresh,
      expires_in: 28_800,
      refresh_token_expires_in: 15_811_200,
    }
  }

  accepts(token: string | undefined): boolean {
    return this.tokens.some(issued => issued.token === token && !issued.expired)
  }

  scopesOf(token: string | undefined): readonly string[] {
    return this.tokens.find(issued => issued.token === token)?.scopes ?? []
  }

  /** GitHub doesn't tell small letters from capital ones. */
  find(owner: string, name: string): Repository | undefined {
    const wanted = `${owner}/${name}`.toLowerCase()
    return this.repositories.find(({ fullName }) => fullName.toLowerCase() === wanted)
  }

  /** Without files, it has no commit. */
  async add(fullName: string, files?: Files): Promise<Repository> {
    const [owner = '', name = ''] = fullName.split('/')
    const repository = new Repository(owner, name, join(this.folder, `${owner}-${name}.git`))
    await repository.create(files)
    this.repositories.unshift(repository)
    return repository
  }
}
