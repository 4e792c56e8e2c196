// The signed-in person as the screens see them, from what the services say.

import type { User } from '../session-types'
import { decodeJwt } from './claims'
import { type Body, textOf } from './exchange'

const ACCOUNT_TYPES: readonly unknown[] = ['maintenance', 'demo']

export const mapUser = (profile: Body): User => ({
  id: textOf(profile._id),
  firebaseUid: textOf(profile.firebaseUid),
  email: textOf(profile.email),
  displayName: textOf(profile.displayName),
  role: textOf(profile.role) || 'user',
  locale: textOf(profile.locale) || null,
  isActive: Boolean(profile.isActive ?? true),
  twoFactorEnabled: Boolean(profile.twoFactorEnabled),
  twoFactorVerifiedAt: textOf(profile.twoFactorVerifiedAt) || null,
  createdAt: textOf(profile.createdAt) || null,
  lastLoginAt: textOf(profile.lastLoginAt) || null,
  accountType: accountTypeOf(profile.accountType),
})

const accountTypeOf = (value: unknown): User['accountType'] =>
  ACCOUNT_TYPES.includes(value) ? (value as User['accountType']) : 'standard'

/** For the time until the second factor is verified: the service doesn't give the profile yet, but the token names the user. */
export function userFromToken(token: string): User {
  const { user_id, sub, email, name } = decodeJwt(token)
  return mapUser({ firebaseUid: user_id ?? sub, email, displayName: name, twoFactorEnabled: true })
}
