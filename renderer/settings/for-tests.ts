/** GitHub, a git server, the members and the secrets as the main process tells of them, for the tests of the settings. */
import type { GitHubStatus } from '../../common/connections'
import type { SecretView, VaultState } from '../../main/core/bridge/vault'
import type { GitSshStatus, ReposStatus } from '../../main/git/repositories/records'
import type { WorkspaceMember, WorkspaceRole } from '../../main/session/account-records'
import { me } from '../for-tests/people'
import { ok } from '../for-tests/project-screen'

/**
 * Fields in `more` replace these one by one. The connection time is worked out at each call, so it
 * is three days ago whenever a test asks.
 */
export const githubOf = (more: Partial<GitHubStatus> = {}): GitHubStatus => ({
  connected: true,
  valid: true,
  login: 'ines-moreau',
  name: 'Ines Moreau',
  scopes: ['repo', 'read:org', 'workflow'],
  orgs: ['halden', 'tidewatch'],
  repoCount: 38,
  connectedAt: new Date(Date.now() - 3 * 86_400_000).toISOString(),
  error: null,
  manageUrl: 'https://github.example/settings/connections',
  ...more,
})

/**
 * Clears what belongs to an account, while the error stays null and the manage URL stays filled.
 * Made once, when the module loads.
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
 * Takes the user and the missing last test from the unconfigured server, so a change there shows
 * here as well.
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
 * Overrides work on the top level only: whoever passes `defaults` or `cloneFolder` must pass the
 * whole object, because nothing is merged inside it.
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

/**
 * Negative days lie in the past, and fractions are allowed: 5.5 is five days and twelve hours from
 * now.
 */
const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString()

export const memberOf = (id: string, displayName: string, more: Partial<WorkspaceMember> = {}) =>
  ({
    id,
    email: `${displayName.toLowerCase().split(' ')[0]}@halden.example`,
    displayName,
    role: 'product_builder',
    kind: 'member',
    isActive: true,
    joinedAt: '2026-03-05T14:07:00.000Z',
    invitedAt: '2026-03-04T14:07:00.000Z',
    inviteExpiresAt: null,
    inviteEmailedAt: null,
    expiresAt: null,
    ...more,
  }) satisfies WorkspaceMember

/**
 * Admins get the permissions of `me()` as they are, and product builders the same without two of
 * them. The reviewer's are spelled out in full and therefore don't follow a change in `me()`.
 */
const EVERYTHING = me().permissions
const ROLES: WorkspaceRole[] = [
  { role: 'admin', permissions: EVERYTHING },
  {
    role: 'product_builder',
    permissions: { ...EVERYTHING, canManageMembers: false, canManageSecrets: false },
  },
  {
    role: 'reviewer',
    permissions: {
      canManageMembers: false,
      canManageSecrets: false,
      canManageIntegrations: false,
      canManageTemplates: false,
      canApproveDocuments: false,
      canApproveCode: false,
      canDeploy: false,
      canComment: true,
    },
  },
]

const INVITED = { joinedAt: null, displayName: '' }

/** Listed as the service may list them: in no order. */
export const MEMBERS = [
  memberOf('mbr_lena', 'Lena', { ...INVITED, inviteExpiresAt: inDays(-1), invitedAt: inDays(-8) }),
  memberOf('mbr_tomas', 'Tomas Albuquerque de Vasconcelos', { role: 'reviewer' }),
  memberOf('mbr_rui', 'Rui', { ...INVITED, inviteExpiresAt: inDays(5.5), invitedAt: inDays(-1) }),
  memberOf('mbr_ines1234', 'Ines Moreau', { role: 'admin', joinedAt: '2026-01-05T14:07:00.000Z' }),
  memberOf('mbr_support', 'Jo Lindqvist', { kind: 'maintenance', role: 'admin', expiresAt: inDays(1) }),
  memberOf('mbr_old', 'Otto Brandt', { isActive: false }),
]

/**
 * Keyed by bridge channel, to be spread among a test's other answers. Each call of a handler wraps
 * the same shared arrays, so a test must not change them in place.
 */
export const workspaceAnswers = () => ({
  'workspace:members': () => ok(MEMBERS),
  'workspace:roles': () => ok(ROLES),
})

/**
 * The extra half day keeps the age away from a day's boundary: `ago(90)` is 90.5 days back, so its
 * count of full days stays 90 however long the test runs within reason.
 */
const ago = (days: number) => inDays(-days - 0.5)

/**
 * The id comes from the name, so two secrets of the same name need an `id` in `more` to be told
 * apart.
 */
export const secretOf = (name: string, more: Partial<SecretView> = {}): SecretView => ({
  id: `sec_${name}`,
  name,
  scope: 'workspace',
  projectId: null,
  projectName: null,
  stages: [6, 7, 8],
  updatedBy: { name: 'Ines Moreau' },
  updatedAt: ago(12),
  rotatedAt: ago(12),
  keyRotatedAt: ago(12),
  usable: true,
  ...more,
})

/**
 * Both rotation limits are 90 days, which the ages in the list below are chosen around.
 */
export const vaultOf = (secrets: SecretView[], more: Partial<VaultState> = {}): VaultState => ({
  secrets,
  rotationDays: 90,
  keyRotationDays: 90,
  keyError: null,
  canManage: true,
  ...more,
})

/**
 * The second and third secrets stand on either side of the 90 day limit, with 90 and 91 full days
 * since rotation. The third also has long texts, a project scope, an old key and a value that
 * can't be used, so one row shows these cases together.
 */
export const SECRETS = [
  secretOf('STRIPE_SECRET_KEY'),
  secretOf('SENTRY_DSN', { rotatedAt: ago(90), stages: [6, 8, 10] }),
  secretOf('WAREHOUSE_LABEL_PRINTER_ACCESS_TOKEN', {
    rotatedAt: ago(91),
    scope: 'project',
    projectId: 'prj_tidewatch',
    projectName: 'Warehouse Returns and Label Printing',
    updatedBy: { name: 'Tomas Albuquerque de Vasconcelos' },
    usable: false,
    keyRotatedAt: ago(200),
  }),
]
