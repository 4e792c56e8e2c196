// The form of every answer: {data, meta?} for a success, {error} for a refusal.

import type { Env, Hono } from 'hono'
import { isTooLarge } from '../storage/database'
import type { Request } from './caller'
import { Refusal } from './refusal'

interface Page<T> {
  items: T[]
  /** Where the next page begins, null on the last one. */
  nextCursor: string | null
}

export const answer = (c: Request, data: unknown, status: 200 | 201 = 200) => json(c, { data }, status)

/** As bytes: a response that is given a long text looks through all its letters twice. */
const json = (c: Request, body: unknown, status: 200 | 201 = 200) =>
  c.body(Buffer.from(JSON.stringify(body)), status, { 'content-type': 'application/json' })

export const answerPage = <T>(c: Request, page: Page<T>) =>
  json(c, {
    data: page.items,
    meta: { page: { hasMore: page.nextCursor !== null, nextCursor: page.nextCursor } },
  })

/** Cuts a page out of rows that were asked for with one more than the limit. */
export function pageOf<Row, T>(
  rows: Row[],
  limit: number,
  cursorOf: (row: Row) => string | number,
  toItem: (row: Row) => T,
): Page<T> {
  const shown = rows.slice(0, limit)
  const last = shown.at(-1)
  return {
    items: shown.map(toItem),
    nextCursor: rows.length > limit && last !== undefined ? String(cursorOf(last)) : null,
  }
}

/** What every service answers when it refuses, fails, or has no such route. */
export function answerFailures<E extends Env>(app: Hono<E>): void {
  app.onError((error, c) => {
    const refusal =
      error instanceof Refusal
        ? error
        : isTooLarge(error)
          ? new Refusal('validation_failed', 'A number or a text in this request is too large.')
          : new Refusal('internal_error', 'Something went wrong on the server. Try again.')
    if (refusal.code === 'internal_error') console.error(`[services] ${c.req.method} ${c.req.path}`, error)
    const { code, message, data } = refusal
    if (data?.retryAfter) c.header('retry-after', String(data.retryAfter))
    return c.json({ error: { code, message, ...(data && { data }) } }, refusal.status as 400)
  })
  // Clients switch a feature off where a route is missing: newer ones by the data, older ones by how the message begins. No
  // other refusal may have either.
  app.notFound(c => {
    const message = `Route ${c.req.method} ${c.req.path} not found`
    return c.json({ error: { code: 'not_found', message, data: { missing: 'route' } } }, 404)
  })
}
