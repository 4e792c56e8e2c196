// Links that open the application on an invitation or on a run.

import type { InviteLink, RunLink } from '../../session/links/parse'

export const DeepLinksChannels = {
  invite: 'deep-links:invite',
  takeInvite: 'deep-links:take-invite',
  run: 'deep-links:run',
  takeRun: 'deep-links:take-run',
} as const

export interface DeepLinksRequests {
  'deep-links:take-invite': () => InviteLink | null
  'deep-links:take-run': () => RunLink | null
}

export interface DeepLinksPushes {
  'deep-links:invite': (link: InviteLink) => void
  'deep-links:run': (link: RunLink) => void
}
