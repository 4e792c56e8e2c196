// Tells the user when the token of a connected tool is about to expire. Without it, the stages that use the tool would stand still.

import { isExpiring, listIntegrations } from '../../integrations'
import type { IntegrationRecord } from '../../integrations/records'
import { eventId } from '../event-id'
import { tell } from '../notices'
import { isOnline, repeatLook } from './beat'

const FIRST_MS = 30_000
const EVERY_MS = 60 * 60_000
const RETRY_MS = 5 * 60_000
const DAY_MS = 24 * 60 * 60_000

/**
 * The callback's result is the delay until the next look, so a good listing leads to an hour's
 * pause.
 */
export function watchTokens(): void {
  repeatLook(FIRST_MS, async () => {
    const listed = isOnline() ? await listIntegrations() : null
    // Being offline and a failed listing are treated alike: nothing is told, and the next look
    // comes in five minutes instead of an hour.
    if (!listed?.ok) return RETRY_MS
    for (const record of listed.data) {
      if (isEnding(record)) tellExpiry(record)
    }
    return EVERY_MS
  })
}

/**
 * The status alone is enough, even without an expiry date. The date is consulted just for
 * connected tools.
 */
const isEnding = ({ status, tokenExpiry }: IntegrationRecord): boolean =>
  status === 'token_expiring' || (status === 'connected' && isExpiring(tokenExpiry))

/** "expires in 3 days" */
export function whenExpires(expiry: string | null, now = Date.now()): string {
  // Rounded up, so 25 hours are "2 days" and 23 hours are "within a day". Zero or less has
  // expired.
  const days = expiry ? Math.ceil((Date.parse(expiry) - now) / DAY_MS) : null
  if (days === null) return 'is about to expire'
  if (days <= 0) return 'has expired'
  return days === 1 ? 'expires within a day' : `expires in ${days} days`
}

function tellExpiry({ toolId, name, tokenExpiry }: IntegrationRecord): void {
  // The id is made from the tool and its expiry, so hourly looks at the same token repeat it and a
  // renewed token gets another.
  tell({
    pref: 'tokenExpiry',
    id: eventId('token', toolId, tokenExpiry),
    title: `The ${name} token ${whenExpires(tokenExpiry)}`,
    body: `Renew it in Integrations, so that the stages that use ${name} go on.`,
    inbox: {
      kind: 'tool',
      meta: `Workspace · ${name}`,
      tone: 'warning',
      icon: 'key-round',
      actionLabel: 'Open tool',
      actionIcon: 'plug',
      open: { type: 'route', href: `/integrations?tool=${encodeURIComponent(toolId)}` },
    },
  })
}
