// The GitHub account, the application's SSH key and where repositories are cloned to.

import type { RepositoryDefaults } from '../../git/checkout-types'
import type { StartedConnection } from '../../git/github/connection'
import type { GitHubApp } from '../../git/github/oauth-app'
import type { CreatedRepository, NameCheck, NewRepository } from '../../git/github/repositories'
import type { CloneFolder, ReposStatus, SshSetup } from '../../git/repositories/records'
import type { Result } from '../result'
import { ask, channels } from './operations'

export const ReposChannels = channels('repos:', {
  status: ask<() => Result<ReposStatus>>(),
  githubApp: ask<() => Result<GitHubApp>>(),
  setGithubClientId: ask<(clientId: string) => Result<GitHubApp>>(),
  githubStartConnect: ask<() => Result<StartedConnection>>(),
  /** Answers when the user has decided on GitHub, or canceled. */
  githubFinishConnect: ask<() => Result<ReposStatus>>(),
  githubCancelConnect: ask<() => void>(),
  githubDisconnect: ask<() => Result<ReposStatus>>(),
  sshSetup: ask<(input: SshSetup) => Result<ReposStatus>>(),
  /** A server that doesn't let us in is a success with `ssh.lastTest` saying so. */
  sshTest: ask<() => Result<ReposStatus>>(),
  sshRemove: ask<() => Result<ReposStatus>>(),
  saveDefaults: ask<(defaults: RepositoryDefaults) => Result<RepositoryDefaults>>(),
  setCloneRoot: ask<(path: string) => Result<CloneFolder>>(),
  checkName: ask<(owner: string, name: string) => Result<NameCheck>>(),
  createRepository: ask<(input: NewRepository) => Result<CreatedRepository>>(),
})
