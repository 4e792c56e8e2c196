// The form of every answer: {data, meta?} for a success, {error} for a refusal.

import type { Context, Env, Hono } from 'hono'
import { isTooLarge, storageTrouble } from '../storage/database'
import type { Request } from './caller'
import { Refusal } from './refusal'

export const answer = (c: Request, data: unknown, status: 200 | 201 = 200) => json(c, { data }, status)

/** Sends bytes and not a text: a response would look through all letters of a long text twice. */
const json = (c: Request, body: unknown, status: 200 | 201 = 200) =>
  c.body(Buffer.from(JSON.stringify(body)), status, { 'content-type': 'application/json' })

/**
 * Answers one page of a list. Load one row more than `limit`, which shows whether another page follows. `cursorColumn`
 * is the column that the list is ordered by: the next page begins behind its value in the last row.
 */
export function answerPage<Row>(
  c: Request,
  rows: readonly Row[],
  limit: number,
  cursorColumn: keyof Row,
  toItem: (row: Row) => unknown,
) {
  const pageRows = rows.slice(0, limit)
  const lastRow = rows.length > limit ? pageRows.at(-1) : undefined
  const page = {
    hasMore: lastRow !== undefined,
    nextCursor: lastRow ? String(lastRow[cursorColumn]) : null,
  }
  return json(c, { data: pageRows.map(toItem), meta: { page } })
}

function refusalFor(error: Error): Refusal {
  if (error instanceof Refusal) return error
  if (isTooLarge(error)) {
    return new Refusal('validation_failed', 'A number or a text in this request is too large.')
  }
  return new Refusal(
    'internal_error',
    storageTrouble(error) ?? 'Something went wrong on the server. Try again.',
  )
}

/** What a service answers when it refuses or fails. */
export function answerFailure(error: Error, c: Context): Response {
  const refusal = refusalFor(error)
  if (refusal.code === 'internal_error') {
    // Without its database, every request fails: the place in the code says nothing then, and would fill the log.
    const trouble = storageTrouble(error)
    const logged = trouble ? `${trouble} ${error.message}` : error
    console.error(`[services] ${c.req.method} ${c.req.path}`, logged)
  }

  const { code, message, data } = refusal
  if (data?.retryAfter) c.header('retry-after', String(data.retryAfter))
  return c.json({ error: { code, message, ...(data && { data }) } }, refusal.status as 400)
}

/** What every service answers when it refuses, fails, or has no such route. */
export function answerFailures<E extends Env>(app: Hono<E>): void {
  app.onError(answerFailure)

  // Clients switch a feature off where the server lacks its route. They tell by `data`, or by how the message begins, so
  // no other refusal may have either.
  app.notFound(c => {
    const message = `Route ${c.req.method} ${c.req.path} not found`
    return c.json({ error: { code: 'not_found', message, data: { missing: 'route' } } }, 404)
  })
}
