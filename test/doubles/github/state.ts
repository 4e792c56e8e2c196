// What the parts of the GitHub double share: who may come in, the repositories, and the answers that a test planned.

import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import type { Plans } from '../plans'
import { type Files, Repository } from './repository'

/**
 * "hang" never answers; "break" closes the connection, in the middle of an answer where there is one; "lose" first does what is
 * asked for, and answers nothing.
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

/** What a token may be allowed, as far as this application needs it. GitHub passes over words that it doesn't know. */
export const SCOPES: readonly string[] = ['read:org', 'read:user', 'repo', 'workflow']

export class GitHubState {
  readonly user = { login: 'ana', name: 'Ana Souza' }
  readonly organizations = ['acme']
  readonly repositories: Repository[] = []
  /** Where a renamed or moved repository was before, in lower case. */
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
    return this.tokens.some(known => known.token === token && !known.expired)
  }

  scopesOf(token: string | undefined): readonly string[] {
    return this.tokens.find(known => known.token === token)?.scopes ?? []
  }

  find(owner: string, name: string): Repository | undefined {
    const wanted = `${owner}/${name}`.toLowerCase()
    return this.repositories.find(({ fullName }) => fullName.toLowerCase() === wanted)
  }

  async add(fullName: string, files?: Files): Promise<Repository> {
    const [owner = '', name = ''] = fullName.split('/')
    const repository = new Repository(owner, name, join(this.folder, `${owner}-${name}.git`))
    await repository.create(files)
    this.repositories.unshift(repository)
    return repository
  }
}
