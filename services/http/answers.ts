// The form of every answer: {data, meta?} for a success, {error} for a refusal.

import type { Env, Hono } from 'hono'
import { isTooLarge, storageTrouble } from '../storage/database'
import type { Request } from './caller'
import { Refusal } from './refusal'

export const answer = (c: Request, data: unknown, status: 200 | 201 = 200) => json(c, { data }, status)

/** As bytes: a response that is given a long text looks through all its letters twice. */
const json = (c: Request, body: unknown, status: 200 | 201 = 200) =>
  c.body(Buffer.from(JSON.stringify(body)), status, { 'content-type': 'application/json' })

/** Of rows that were asked for with one more than the limit. The next page begins behind what `by` says of the last one. */
export function answerPage<Row>(
  c: Request,
  rows: readonly Row[],
  limit: number,
  by: keyof Row,
  toItem: (row: Row) => unknown,
) {
  const shown = rows.slice(0, limit)
  const last = rows.length > limit ? shown.at(-1) : undefined
  const page = { hasMore: last !== undefined, nextCursor: last ? String(last[by]) : null }
  return json(c, { data: shown.map(toItem), meta: { page } })
}

/** What every service answers when it refuses, fails, or has no such route. */
export function answerFailures<E extends Env>(app: Hono<E>): void {
  app.onError((error, c) => {
    const trouble = storageTrouble(error)
    const refusal =
      error instanceof Refusal
        ? error
        : isTooLarge(error)
          ? new Refusal('validation_failed', 'A number or a text in this request is too large.')
          : new Refusal('internal_error', trouble ?? 'Something went wrong on the server. Try again.')
    // Everybody's requests fail then, for as long as it lasts: where they failed would fill the log, and says nothing.
    const said = trouble ? `${trouble} ${error.message}` : error
    if (refusal.code === 'internal_error') console.error(`[services] ${c.req.method} ${c.req.path}`, said)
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
