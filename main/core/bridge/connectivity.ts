// Whether the network and the services can be reached.

import type { ConnectivityState } from '../../session/connectivity'
import { ask, channels, news } from './operations'

export const ConnectivityChannels = channels('connectivity:', {
  get: ask<() => ConnectivityState>(),
  check: ask<() => ConnectivityState>(),
  changed: news<(state: ConnectivityState) => void>(),
})
