// Where the work on branches meets the part that signs in, clones and keeps the settings: what each may ask the other.

import type { Env } from '../core/platform'
import type { WayOn } from '../core/result'

/** The web site and git service of GitHub. */
export const GITHUB_HOST = 'github.com'

/** A project's local clone. */
export interface Checkout {
  /** Absolute. */
  path: string
  /** The same, with "~" for the home folder. */
  display: string
}

export interface RepositoryDefaults {
  provider: 'github' | 'ssh' | null
  owner: string | null
  cloneProtocol: 'https' | 'ssh'
  /** Stage branches, with `{stage}` and `{slug}`. */
  branchPattern: string
  draftPullRequests: boolean
  requireGreenChecks: boolean
  deleteBranchAfterMerge: boolean
}

export interface EnsureCheckoutOptions {
  signal?: AbortSignal
  onLine?: (text: string) => void
  /** To switch to after a fresh clone. */
  branch?: string
}

export type EnsuredCheckout =
  | { ok: true; checkout: Checkout; how: 'existing' | 'cloned' }
  | {
      ok: false
      message: string
      way?: WayOn
      /** GitHub doesn't have the repository, or doesn't show it to this account. */
      missing?: { github: string }
    }

/** What the work on branches asks of repositories. Filled once, at start-up. */
export interface Repositories {
  getDefaults(): Promise<RepositoryDefaults>
  /** With the project's address: only one that is a clone of what is there, which it follows when that has moved. */
  findCheckout(projectId: string, address?: string): Promise<Checkout | null>
  /** Clones when there is no checkout yet. Never throws for a failure of git, the network or GitHub. */
  ensureCheckout(
    projectId: string,
    repository: string,
    env: Env,
    options?: EnsureCheckoutOptions,
  ): Promise<EnsuredCheckout>
  /** Where git doesn't find its own files anymore. What was there stays beside it. Throws when there can't be a new clone. */
  cloneAnew(checkout: Checkout, env: Env): Promise<void>
  /** The GitHub access token, renewed when it is about to expire. */
  gitToken(): Promise<string | null>
  /** "owner/name", when the address is that of a GitHub repository. */
  githubRepo(repository: string): string | null
  /**
   * The caller's environment, never changed itself, with an ssh command on top that reaches this address without
   * asking anybody. It holds no secret.
   */
  remoteEnv(origin: string, env: Env): Promise<Env>
  /** Git's settings to reach the address, a token or password among them: for the commands alone that talk to it. */
  remoteSettings(origin: string): Promise<Record<string, string>>
}

let current: Repositories | null = null

export function setRepositories(repositories: Repositories): void {
  current = repositories
}

export function repositories(): Repositories {
  if (!current) throw new Error('The repositories are not there yet.')
  return current
}

export const findCheckout: Repositories['findCheckout'] = (...request) =>
  repositories().findCheckout(...request)

export const ensureCheckout: Repositories['ensureCheckout'] = (...request) =>
  repositories().ensureCheckout(...request)

export const gitToken: Repositories['gitToken'] = () => repositories().gitToken()
