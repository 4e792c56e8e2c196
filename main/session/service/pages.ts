// Reads lists that the service gives in pages.

import { ok, type Result } from '../../core/result'
import { activeWorkspaceId } from '../workspace/active'
import { type Answer, sendTo } from './client'

interface PageOptions<T> {
  /** What becomes of an item as it arrives. */
  each?: (item: T) => T
  /** Only the last of so many items are kept. */
  last?: number
  maxPages?: number
}

/** To the end, all in one workspace. A page that fails fails the whole. */
export async function readPages<T>(
  path: string,
  query: Record<string, string>,
  { each = item => item, last = Infinity, maxPages = Infinity }: PageOptions<T> = {},
): Promise<Result<T[]>> {
  const workspaceId = activeWorkspaceId()
  const items: T[] = []
  let cursor: string | null = null
  for (let page = 0; page < maxPages; page++) {
    const asked = new URLSearchParams({ ...query, ...(cursor && { cursor }) })
    const read: Result<Answer<T[] | null>> = await sendTo(workspaceId, 'GET', `${path}?${asked}`)
    if (!read.ok) return read
    items.push(...(read.data.data ?? []).map(each))
    if (items.length > last) items.splice(0, items.length - last)
    const next = nextCursor(read.data)
    // A cursor that leads nowhere would have us read for ever.
    if (!next || next === cursor) break
    cursor = next
  }
  return ok(items)
}

export function nextCursor({ meta }: Answer<unknown>): string | null {
  const page = meta?.page as { hasMore?: boolean; nextCursor?: string | null } | undefined
  return (page?.hasMore === true && page.nextCursor) || null
}
