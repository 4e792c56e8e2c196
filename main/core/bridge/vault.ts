// The secrets that the stages read from their environment.

import type { SecretRecord } from '../../session/account-records'
import type { NewSecret, NewValue } from '../../session/vault/input'
import type { Result } from '../result'
import { ask, channels } from './operations'

export const VaultChannels = channels('vault:', {
  list: ask<() => Result<VaultState>>(),
  create: ask<(input: NewSecret) => Result<VaultState>>(),
  rotate: ask<(id: string, input: NewValue) => Result<VaultState>>(),
  remove: ask<(id: string) => Result<VaultState>>(),
  rotateMasterKey: ask<() => Result<VaultState>>(),
  beginAnew: ask<() => Result<VaultState>>(),
})

export interface VaultState {
  secrets: SecretView[]
  /** After so many days, a secret is due for a new value. */
  rotationDays: number
  /** After so many days, the master key is due for a new one. */
  keyRotationDays: number
  /** Why nothing can be sealed or opened now. */
  keyError: string | null
  /** The vault can never be opened again on this computer: only `beginAnew` helps. */
  keyLost?: boolean
  canManage: boolean
  /** How many secrets `rotateMasterKey` has just sealed anew. */
  rotated?: number
}

export interface SecretView extends Omit<SecretRecord, 'envelope'> {
  /** Whether this user can open it. Null while their key can't be read, and for those who run no stages. */
  usable: boolean | null
}
