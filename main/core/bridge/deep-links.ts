// Links that open the application on an invitation or on a run.

import type { InviteLink, RunLink } from '../../session/links/parse'
import { ask, channels, news } from './operations'

export const DeepLinksChannels = channels('deep-links:', {
  invite: news<(link: InviteLink) => void>(),
  takeInvite: ask<() => InviteLink | null>(),
  run: news<(link: RunLink) => void>(),
  takeRun: ask<() => RunLink | null>(),
})
