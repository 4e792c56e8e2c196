// Links that open the application on an invitation or on a run.

import type { InviteLink, RunLink } from '../../session/links/parse'
import { ask, channels, news } from './operations'

/**
 * Windows that are open are told of a link when it comes. It may also have come before there was a window: `takeInvite` and `takeRun`
 * answer the last link that no window has taken yet, and only once.
 */
export const DeepLinksChannels = channels('deep-links:', {
  invite: news<(link: InviteLink) => void>(),
  takeInvite: ask<() => InviteLink | null>(),
  run: news<(link: RunLink) => void>(),
  takeRun: ask<() => RunLink | null>(),
})
