// Whether the network and the services can be reached.

import { ask, channels, news } from './operations'

export const ConnectivityChannels = channels('connectivity:', {
  get: ask<() => ConnectivityState>(),
  check: ask<() => ConnectivityState>(),
  changed: news<(state: ConnectivityState) => void>(),
})

export interface ConnectivityState {
  online: boolean
  /** While offline: the server that doesn't answer, though this computer has a network. */
  silentServer?: string | null
  /** When `online` last changed, in ms. */
  since: number
  /** When the application looks again, in ms. Null while online. */
  nextCheckAt: number | null
  checking: boolean
}
