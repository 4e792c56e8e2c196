// The types of what the screens get about repository providers, and of what they send.

import type { GitHubStatus } from '../../../common/connections'
import type { RepositoryDefaults } from '../checkout-types'

export interface ReposStatus {
  github: GitHubStatus
  ssh: GitSshStatus
  defaults: RepositoryDefaults
  cloneFolder: CloneFolder
  checkedAt: string
}

export interface CloneFolder {
  path: string
  /** The path as people read it, with "~" for the home folder. */
  display: string
  freeBytes: number | null
}

export interface GitSshServer {
  /** In lower case. */
  host: string
  user: string
  /** Null: ssh's usual port. */
  port: number | null
  lastTest: { ok: boolean; at: string; message: string } | null
}

export interface GitSshStatus extends Omit<GitSshServer, 'host'> {
  configured: boolean
  host: string | null
  publicKey: string | null
  fingerprint: string | null
}

/** What the user enters for a git server of their own. */
export interface SshSetup {
  host: string
  user?: string
  port?: number | string | null
}
