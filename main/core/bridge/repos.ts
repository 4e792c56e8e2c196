// The GitHub account, the application's SSH key and where repositories are cloned to.

import type { RepositoryDefaults } from '../../git/checkout-types'
import type { StartedConnection } from '../../git/github/connection'
import type { GitHubApp } from '../../git/github/oauth-app'
import type { CreatedRepository, NameCheck, NewRepository } from '../../git/github/repositories'
import type { ReposStatus } from '../../git/repositories/handlers'
import type { CloneFolder } from '../../git/repositories/settings'
import type { Result } from '../result'

export const ReposChannels = {
  status: 'repos:status',
  githubApp: 'repos:github-app',
  setGithubClientId: 'repos:set-github-client-id',
  githubStartConnect: 'repos:github-start-connect',
  githubFinishConnect: 'repos:github-finish-connect',
  githubCancelConnect: 'repos:github-cancel-connect',
  githubDisconnect: 'repos:github-disconnect',
  sshSetup: 'repos:ssh-setup',
  sshTest: 'repos:ssh-test',
  sshRemove: 'repos:ssh-remove',
  saveDefaults: 'repos:save-defaults',
  setCloneRoot: 'repos:set-clone-root',
  checkName: 'repos:check-name',
  createRepository: 'repos:create-repository',
} as const

/** Of the user's own git server. */
export interface SshSetup {
  host: string
  user?: string
  port?: number | string | null
}

export interface ReposRequests {
  'repos:status': () => Result<ReposStatus>
  'repos:github-app': () => Result<GitHubApp>
  'repos:set-github-client-id': (clientId: string) => Result<GitHubApp>
  'repos:github-start-connect': () => Result<StartedConnection>
  /** Answers when the user has decided on GitHub, or canceled. */
  'repos:github-finish-connect': () => Result<ReposStatus>
  'repos:github-cancel-connect': () => void
  'repos:github-disconnect': () => Result<ReposStatus>
  'repos:ssh-setup': (input: SshSetup) => Result<ReposStatus>
  /** A server that doesn't let us in is a success with `ssh.lastTest` saying so. */
  'repos:ssh-test': () => Result<ReposStatus>
  'repos:ssh-remove': () => Result<ReposStatus>
  'repos:save-defaults': (defaults: RepositoryDefaults) => Result<RepositoryDefaults>
  'repos:set-clone-root': (path: string) => Result<CloneFolder>
  'repos:check-name': (owner: string, name: string) => Result<NameCheck>
  'repos:create-repository': (input: NewRepository) => Result<CreatedRepository>
}
