import { createHash } from 'node:crypto'

/** Of an event, from all that makes it this one. Every computer comes to the same. */
export const eventId = (...parts: unknown[]): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 40)
