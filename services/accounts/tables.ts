// People, their sessions, the workspace with its members, and its sealed secrets.

import type { Generated } from 'kysely'
import type { Role } from '../../common/roles'

export interface AccountTables {
  users: {
    id: string
    /** In lower case: addresses are compared in any case. */
    email: string
    display_name: string
    /** Salted and slow to compute; null until the person has set a password. */
    password: string | null
    /**
     * Counts their passwords, and each return after a removal: what
     * was let in before, or was about to be, counts no more.
     */
    password_number: Generated<number>
    is_active: 0 | 1
    two_factor: 0 | 1
    created_at: string
    last_login_at: string | null
  }
  sessions: {
    id: string
    user_id: string
    /** What it may be used for: the application, the account pages in the browser, or the hosted MCP server. */
    kind: SessionKind
    /** Hash of the refresh token: the token itself is known to its holder only. */
    refresh_hash: string
    /** Null for those that last until they are ended. */
    expires_at: string | null
    /** When the person passed the second step of signing in. Null: they haven't yet, or need none. */
    two_factor_at: string | null
    /** Hash of the code for that second step that was mailed last. */
    code_hash: string | null
    code_sent_at: string | null
    created_at: string
  }
  /** One-time links that let a person choose a password. */
  links: {
    /** Hash of what stands in the link. */
    hash: string
    /** Null for the very first account, whose owner says the address. */
    email: string | null
    created_at: string
    expires_at: string
  }
  passkeys: {
    /** The credential's own id, in base64url. */
    id: string
    user_id: string
    /** Base64 of its SubjectPublicKeyInfo. */
    public_key: string
    /** How often it has signed, as it says itself; a copied one falls behind. */
    uses: number
    created_at: string
    last_used_at: string | null
  }
  workspaces: { id: string; name: string; created_at: string; updated_at: string; updated_by: string | null }
  members: {
    id: string
    workspace_id: string
    /** Null until the invited person has signed in. */
    user_id: string | null
    email: string
    role: Role
    invited_at: string | null
    invite_expires_at: string | null
    /** When the invite last went out by mail; null when it didn't. */
    invite_mailed_at: string | null
    joined_at: string | null
    /**
     * When they were last removed. The row stays: their comments and approvals name it, and a new invite brings it
     * back. Sessions from before never do.
     */
    removed_at: string | null
  }
  secrets: {
    id: string
    workspace_id: string
    scope: 'workspace' | 'project'
    /** Empty for a secret of the whole workspace, so that the unique rule covers it. */
    project_id: string
    name: string
    /** The numbers of the stages whose programs get the secret, as JSON. */
    stages: string
    /** The sealed value, and all that is needed to open it except the key, as JSON. */
    envelope: string
    updated_by: string
    updated_at: string
    /** When it last got a new value. */
    rotated_at: string
    /** When it was last sealed: with a new value, or the same one under another key. */
    key_rotated_at: string
  }
}

export type SessionKind = 'app' | 'portal' | 'mcp'
