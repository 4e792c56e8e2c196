// Whether the network and the services can be reached.

export const ConnectivityChannels = {
  get: 'connectivity:get',
  check: 'connectivity:check',
  changed: 'connectivity:changed',
} as const

type ConnectivityState = unknown

export interface ConnectivityRequests {
  'connectivity:get': () => ConnectivityState
  'connectivity:check': () => ConnectivityState
}

export interface ConnectivityPushes {
  'connectivity:changed': (state: ConnectivityState) => void
}
