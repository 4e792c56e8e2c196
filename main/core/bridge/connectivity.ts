// Whether the network and the services can be reached.

import type { ConnectivityState } from '../../session/connectivity'

export const ConnectivityChannels = {
  get: 'connectivity:get',
  check: 'connectivity:check',
  changed: 'connectivity:changed',
} as const

export interface ConnectivityRequests {
  'connectivity:get': () => ConnectivityState
  'connectivity:check': () => ConnectivityState
}

export interface ConnectivityPushes {
  'connectivity:changed': (state: ConnectivityState) => void
}
