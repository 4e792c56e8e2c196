// The GitHub account, the application's SSH key and where repositories are cloned to.

import type { Result } from '../result'

export const ReposChannels = {
  status: 'repos:status',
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

type ReposStatus = unknown
type RepositoryDefaults = unknown
type CloneFolder = unknown
type CreatedRepository = unknown

export interface ReposRequests {
  'repos:status': () => Result<ReposStatus>
  'repos:github-start-connect': () => Result<unknown>
  'repos:github-finish-connect': () => Result<ReposStatus>
  'repos:github-cancel-connect': () => void
  'repos:github-disconnect': () => Result<ReposStatus>
  'repos:ssh-setup': (input: unknown) => Result<ReposStatus>
  'repos:ssh-test': () => Result<ReposStatus>
  'repos:ssh-remove': () => Result<ReposStatus>
  'repos:save-defaults': (defaults: unknown) => Result<RepositoryDefaults>
  'repos:set-clone-root': (path: string) => Result<CloneFolder>
  'repos:check-name': (owner: string, name: string) => Result<unknown>
  'repos:create-repository': (input: unknown) => Result<CreatedRepository>
}
