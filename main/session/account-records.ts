// The signed-in person, their workspace with its members, and its sealed secrets, as the services keep them.

import type { Permission, Role } from '../../common/roles'

export interface MeRecord {
  user: { id: string; email: string; displayName: string }
  /** Null until the first person has created a workspace. */
  workspace: WorkspaceRecord | null
  membership: { id: string; role: Role; email: string; displayName: string } | null
  access: {
    status: 'ready' | 'setup_required'
    organization: { name: string; role: string } | null
  }
  permissions: Record<Permission, boolean>
  workspaces: WorkspaceSummary[]
  /** The services run inside one application, and no other computer reaches them. */
  onOwnComputer: boolean
}

export type WorkspaceKind = 'personal' | 'organization'

export interface WorkspaceRecord {
  id: string
  name: string
  kind: WorkspaceKind
  /** When the workspace was last changed. Null: never. */
  updatedAt: string | null
  updatedBy: { displayName: string } | null
}

export interface WorkspaceSummary {
  id: string
  name: string
  kind: WorkspaceKind
  role: Role
  isOwner: boolean
  isCurrent: boolean
  available: boolean
  /** Why it can't be opened; null when it can. */
  reason: string | null
}

export interface WorkspaceMember {
  id: string
  email: string
  displayName: string
  role: Role
  /** "maintenance": somebody of Plovin's support. */
  kind: 'member' | 'maintenance'
  isActive: boolean
  /** Null while invited. */
  joinedAt: string | null
  invitedAt: string | null
  inviteExpiresAt: string | null
  /** Null when the invite didn't go out by mail. */
  inviteEmailedAt: string | null
  /** When the access ends; null for members who stay. */
  expiresAt: string | null
}

export interface WorkspaceRole {
  role: Role
  permissions: Record<Permission, boolean>
}

/**
 * The sealed value of a secret, which only its owner's key opens. The secret's name and where it belongs are sealed in with it.
 */
export interface SecretEnvelope {
  v: 1
  alg: 'AES-256-GCM'
  kdf: 'HKDF-SHA256'
  keyId: string
  salt: string
  iv: string
  tag: string
  ciphertext: string
  wrapIv: string
  wrapTag: string
  wrappedKey: string
}

export interface SecretRecord {
  id: string
  name: string
  scope: 'workspace' | 'project'
  projectId: string | null
  projectName: string | null
  /** Numbers of the stages that read it. */
  stages: number[]
  envelope: SecretEnvelope
  updatedBy: { name: string } | null
  updatedAt: string
  /** When the value was last set. */
  rotatedAt: string
  /** When the value was last sealed anew, without being changed. */
  keyRotatedAt: string
}
