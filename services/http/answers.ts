// The form of every answer: {data, meta?} for a success, {error} for a refusal.

import type { Request } from './caller'

export interface Page<T> {
  items: T[]
  /** Where the next page begins, null on the last one. */
  nextCursor: string | null
}

export const answer = (c: Request, data: unknown, status: 200 | 201 = 200) => c.json({ data }, status)

export const answerPage = <T>(c: Request, page: Page<T>, meta: Record<string, unknown> = {}) =>
  c.json({
    data: page.items,
    meta: { ...meta, page: { hasMore: page.nextCursor !== null, nextCursor: page.nextCursor } },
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
