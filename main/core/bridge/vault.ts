// The secrets that the stages read from their environment.

import type { NewSecret, NewValue } from '../../session/vault/input'
import type { VaultState } from '../../session/vault/vault'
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
