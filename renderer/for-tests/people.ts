/** Somebody to be signed in, a workspace to work in, and projects in every state. */
import type { MeRecord, WorkspaceSummary } from '../../main/session/account-records'
import type { ProjectCard, StageStatus } from '../../main/session/records'
import type { AuthState, User } from '../../main/session/session-types'

/**
 * `me` copies the id, email and display name from here, so the session and the workspace's answer
 * speak of the same person.
 */
export const INES: User = {
  id: 'usr_ines',
  firebaseUid: 'ines',
  email: 'ines@halden.example',
  displayName: 'Ines Moreau',
  role: 'user',
  locale: null,
  isActive: true,
  twoFactorEnabled: false,
  twoFactorVerifiedAt: null,
  createdAt: null,
  lastLoginAt: null,
  accountType: 'standard',
}

export const SIGNED_IN: AuthState = { status: 'authenticated', user: INES }

/**
 * The id follows from the name: `Halden Works` becomes `wks_halden_works`. Names that differ
 * merely in case or punctuation therefore share an id, unless `more` brings another; it is spread
 * last and wins over every default.
 */
export const workspace = (name: string, more: Partial<WorkspaceSummary> = {}): WorkspaceSummary => ({
  id: `wks_${name.toLowerCase().replaceAll(/\W+/g, '_')}`,
  name,
  kind: 'organization',
  role: 'admin',
  isOwner: false,
  isCurrent: false,
  available: true,
  reason: null,
  ...more,
})

/**
 * The default workspace of `me`, and the one under which `openProjectScreen` remembers its
 * project. Both must use the same id.
 */
export const HALDEN = workspace('Halden Works', { isOwner: true, isCurrent: true })

/** What the service says of Ines in this workspace. */
export const me = (
  current: WorkspaceSummary | null = HALDEN,
  workspaces: WorkspaceSummary[] = current ? [current] : [],
): MeRecord => ({
  user: { id: INES.id, email: INES.email, displayName: INES.displayName },
  workspace: current && {
    id: current.id,
    name: current.name,
    kind: current.kind,
    updatedAt: null,
    updatedBy: null,
  },
  membership: current && {
    id: 'mbr_ines1234',
    role: current.role,
    email: INES.email,
    displayName: INES.displayName,
  },
  access: { status: current ? 'ready' : 'setup_required', organization: null },
  onOwnComputer: false,
  permissions: {
    canManageMembers: true,
    canManageSecrets: true,
    canManageIntegrations: true,
    canManageTemplates: true,
    canApproveDocuments: true,
    canApproveCode: true,
    canDeploy: true,
    canComment: true,
  },
  workspaces,
})

/**
 * Id and repository derive from the name, so two calls with `Tidewatch` describe the same project,
 * `prj_tidewatch` in `halden/tidewatch`. The other fields don't follow one another: `stageCount`
 * stays 10 and `currentStage` 1 whatever statuses are passed, so a test that needs them to agree
 * sets them in `more`. `satisfies` checks the fields without widening the result to `ProjectCard`.
 */
export const card = (name: string, stageStatuses: StageStatus[] = [], more: Partial<ProjectCard> = {}) =>
  ({
    id: `prj_${name.toLowerCase().replaceAll(/\W+/g, '-')}`,
    name,
    repository: `halden/${name.toLowerCase().replaceAll(/\W+/g, '-')}`,
    description: null,
    state: 'running',
    stageStatuses,
    stageCount: 10,
    currentStage: 1,
    currentStageName: 'Premise / Need',
    iteration: 1,
    pipelineKind: 'linear',
    lastActivity: '2026-03-05T14:07:00.000Z',
    action: null,
    activity: null,
    ...more,
  }) satisfies ProjectCard
