/** GitHub, a git server and the defaults as the main process tells of them, for the tests of their screens. */
import type { GitHubStatus } from '../../main/git/github/connection'
import type { ReposStatus } from '../../main/git/repositories/handlers'
import type { GitSshStatus } from '../../main/git/repositories/ssh-server'

/**
 * A valid connection made three days before the call: 3 × 86,400,000 ms. The fields in more win
 * over these. The merge is shallow, so a given list of orgs replaces both names.
 */
export const githubOf = (more: Partial<GitHubStatus> = {}): GitHubStatus => ({
  connected: true,
  valid: true,
  login: 'ines-moreau',
  name: 'Ines Moreau',
  avatarUrl: null,
  scopes: ['repo', 'read:org', 'workflow'],
  orgs: ['halden', 'tidewatch'],
  repoCount: 38,
  connectedAt: new Date(Date.now() - 3 * 86_400_000).toISOString(),
  error: null,
  manageUrl: 'https://github.example/settings/connections',
  ...more,
})

/**
 * Built once, when the module loads. Whatever isn't set here, such as the null error and the
 * manageUrl, stays as in the connected status.
 */
export const SIGNED_OUT = githubOf({
  connected: false,
  valid: false,
  login: null,
  name: null,
  scopes: [],
  orgs: [],
  repoCount: null,
  connectedAt: null,
})

export const NO_SERVER: GitSshStatus = {
  configured: false,
  host: null,
  user: 'git',
  port: null,
  publicKey: null,
  fingerprint: null,
  lastTest: null,
}

/**
 * Takes the user and the null lastTest from NO_SERVER, so this is a server that is set up but has
 * no test result.
 */
export const SERVER: GitSshStatus = {
  ...NO_SERVER,
  configured: true,
  host: 'git.halden.example',
  port: 2222,
  publicKey:
    'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIKf9c2WJ4m0dGvP5Yb8S1u7nQxT3oZrLhEaCkD6iXwMb plovin-deploy@halden',
  fingerprint: 'SHA256:u6p1CkQmZf2JH0rVtLxw9aYbN3dEoS8gTi5Kc7MqXRU',
}

/**
 * By default GitHub is connected and there is no git server. A nested part such as defaults is
 * replaced as a whole, so a test that changes one field must pass the others too. The ssh part is
 * the shared NO_SERVER object, which tests must not change in place.
 */
export const reposOf = (more: Partial<ReposStatus> = {}): ReposStatus => ({
  github: githubOf(),
  ssh: NO_SERVER,
  defaults: {
    provider: null,
    owner: null,
    cloneProtocol: 'https',
    branchPattern: 'plovin/stage-{stage}-{slug}',
    draftPullRequests: true,
    requireGreenChecks: true,
    deleteBranchAfterMerge: false,
  },
  cloneFolder: { path: '/home/ines/Plovin', display: '~/Plovin', freeBytes: 214e9 },
  checkedAt: new Date().toISOString(),
  ...more,
})
