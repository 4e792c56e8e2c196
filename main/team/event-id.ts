import { createHash } from 'node:crypto'

/** An event's id, from all that makes it this one. Every computer comes to the same. */
export const eventId = (...parts: unknown[]): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 40)

/** Other notices have ids of other forms. */
export const isEventId = (id: string): boolean => /^[0-9a-f]{40}$/.test(id)
