// People, their sessions, the workspace with its members, and its sealed secrets.

export interface AccountTables {
  users: {
    id: string
    /** In lower case: addresses are compared in any case. */
    email: string
    display_name: string
    /** Salted and slow to compute; null until the person has set a password. */
    password: string | null
    is_active: 0 | 1
    two_factor: 0 | 1
    created_at: string
    last_login_at: string | null
  }
  sessions: {
    id: string
    user_id: string
    /** Hash of the refresh token: the token itself is known to its holder only. */
    refresh_hash: string
    two_factor_at: string | null
    created_at: string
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
    joined_at: string | null
  }
  secrets: {
    id: string
    workspace_id: string
    scope: 'workspace' | 'project'
    /** Empty for a secret of the whole workspace, so that the unique rule covers it. */
    project_id: string
    name: string
    stages: string
    envelope: string
    updated_by: string
    updated_at: string
    rotated_at: string
    key_rotated_at: string
  }
}

export type Role = 'admin' | 'product_builder' | 'reviewer'
