// What the screens tell the status file that the maker's other applications read.

import type { EcosystemPatch } from '../ecosystem/status'
import { channels, tell } from './operations'

export const EcosystemChannels = channels('ecosystem:', {
  update: tell<(patch: EcosystemPatch) => void>(),
})
