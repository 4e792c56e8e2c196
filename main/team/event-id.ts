// Ids for events that several computers notice at the same time, so that each is told only once.

import { createHash } from 'node:crypto'

/** Makes the id from all that tells this event from others. Every computer gets the same id for the same event. */
export const eventId = (...parts: unknown[]): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 40)

/** Whether a notice has such an id. Other notices have ids of other forms. */
export const isEventId = (id: string): boolean => /^[0-9a-f]{40}$/.test(id)
