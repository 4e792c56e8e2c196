// What the screens are shown of the user's accounts and folders for repositories, and what they send.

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
  /** With "~" for the home folder. */
  display: string
  freeBytes: number | null
}

export interface GitSshServer {
  /** In lower case. */
  host: string
  user: string
  /** Null: the usual one. */
  port: number | null
  lastTest: { ok: boolean; at: string; message: string } | null
}

export interface GitSshStatus extends Omit<GitSshServer, 'host'> {
  configured: boolean
  host: string | null
  publicKey: string | null
  fingerprint: string | null
}

/** What the user gives for a git server of their own. */
export interface SshSetup {
  host: string
  user?: string
  port?: number | string | null
}
