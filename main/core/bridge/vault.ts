// The secrets that the stages read from their environment.

import type { Result } from '../result'

export const VaultChannels = {
  list: 'vault:list',
  create: 'vault:create',
  rotate: 'vault:rotate',
  remove: 'vault:remove',
  rotateMasterKey: 'vault:rotate-master-key',
} as const

type VaultState = unknown

export interface VaultRequests {
  'vault:list': () => Result<VaultState>
  'vault:create': (input: unknown) => Result<VaultState>
  'vault:rotate': (id: string, input: unknown) => Result<VaultState>
  'vault:remove': (id: string) => Result<VaultState>
  'vault:rotate-master-key': () => Result<VaultState>
}
