// The secrets that the stages read from their environment.

import type { NewSecret, NewValue } from '../../session/vault/input'
import type { VaultState } from '../../session/vault/vault'
import type { Result } from '../result'

export const VaultChannels = {
  list: 'vault:list',
  create: 'vault:create',
  rotate: 'vault:rotate',
  remove: 'vault:remove',
  rotateMasterKey: 'vault:rotate-master-key',
  beginAnew: 'vault:begin-anew',
} as const

export interface VaultRequests {
  'vault:list': () => Result<VaultState>
  'vault:create': (input: NewSecret) => Result<VaultState>
  'vault:rotate': (id: string, input: NewValue) => Result<VaultState>
  'vault:remove': (id: string) => Result<VaultState>
  'vault:rotate-master-key': () => Result<VaultState>
  'vault:begin-anew': () => Result<VaultState>
}
