// What the screens tell the status file that the maker's other applications read.

import type { EcosystemPatch } from '../ecosystem/status'

export const EcosystemChannels = { update: 'ecosystem:update' } as const

export interface EcosystemOneWay {
  'ecosystem:update': (patch: EcosystemPatch) => void
}
