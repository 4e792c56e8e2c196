// Where the work on branches meets the part that signs in, clones and keeps the settings: what each may ask the other.

import type { Env } from '../core/platform'
import type { WayOn } from '../core/result'

/** The web site and git service of GitHub. */
export const GITHUB_HOST = 'github.com'

/** A project's local clone. */
export interface Checkout {
  /** Absolute. */
  path: string
  /** The path as people read it, with "~" for the home folder. */
  display: string
}

export interface RepositoryDefaults {
  provider: 'github' | 'ssh' | null
  owner: string | null
  cloneProtocol: 'https' | 'ssh'
  /** How the branches of stages are called: `{stage}` stands for the stage's number, `{slug}` for its name. */
  branchPattern: string
  draftPullRequests: boolean
  requireGreenChecks: boolean
  deleteBranchAfterMerge: boolean
}

export interface EnsureCheckoutOptions {
  signal?: AbortSignal
  onLine?: (text: string) => void
  /** The branch to check out when the repository has to be cloned. */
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
  /**
   * The project's local clone. When `address` is given, it has to be a clone of the repository there. Where that has only
   * moved, the clone gets its new address.
   */
  findCheckout(projectId: string, address?: string): Promise<Checkout | null>
  /** Clones when there is no checkout yet. Never throws for a failure of git, the network or GitHub. */
  ensureCheckout(
    projectId: string,
    repository: string,
    env: Env,
    options?: EnsureCheckoutOptions,
  ): Promise<EnsuredCheckout>
  /**
   * Replaces a checkout whose git files are damaged by a new clone. The old folder stays beside it. Throws when the
   * repository can't be cloned.
   */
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
