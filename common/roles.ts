// What people are in a workspace, and what each may do there.

/** In the order of their columns on the screen. */
export const ROLES = ['admin', 'product_builder', 'reviewer'] as const
export type Role = (typeof ROLES)[number]

export const isRole = (value: unknown): value is Role => ROLES.some(role => role === value)

const BUILDERS = ['admin', 'product_builder'] as const

export const PERMISSIONS = {
  canManageMembers: ['admin'],
  canManageSecrets: ['admin'],
  canManageIntegrations: BUILDERS,
  canManageTemplates: BUILDERS,
  canApproveDocuments: BUILDERS,
  canApproveCode: BUILDERS,
  canDeploy: BUILDERS,
  canComment: ROLES,
} as const satisfies Record<string, readonly Role[]>

export type Permission = keyof typeof PERMISSIONS

/** `role` null: no member, who may do nothing. */
export const may = (role: Role | null, permission: Permission): boolean =>
  PERMISSIONS[permission].some(allowed => allowed === role)

export const permissionsOf = (role: Role | null) =>
  Object.fromEntries(
    Object.keys(PERMISSIONS).map(permission => [permission, may(role, permission as Permission)]),
  ) as Record<Permission, boolean>
