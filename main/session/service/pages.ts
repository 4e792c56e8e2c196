// Reads lists that the service gives in pages.

import { ok, type Result } from '../../core/result'
import { activeWorkspaceId } from '../workspace/active'
import { type Answer, sendTo } from './client'

interface PageOptions<T> {
  /** Changes each item as it arrives. */
  each?: (item: T) => T
  /** Only the last of so many items are kept. */
  last?: number
  maxPages?: number
}

/** Reads the list to its end, or as far as `maxPages` allows. When a single page fails, all of it does. */
export async function readPages<T>(
  path: string,
  query: Record<string, string>,
  { each = item => item, last = Infinity, maxPages = Infinity }: PageOptions<T> = {},
): Promise<Result<T[]>> {
  // All pages are read in the same workspace, also when the user switches to another meanwhile.
  const workspaceId = activeWorkspaceId()
  const items: T[] = []
  let cursor: string | null = null
  for (let page = 0; page < maxPages; page++) {
    const params = new URLSearchParams({ ...query, ...(cursor && { cursor }) })
    const answer: Result<Answer<T[] | null>> = await sendTo(workspaceId, 'GET', `${path}?${params}`)
    if (!answer.ok) return answer
    items.push(...(answer.data.data ?? []).map(each))
    if (items.length > last) items.splice(0, items.length - last)

    const next = nextCursor(answer.data)
    // A cursor that leads to the same page again would have us read for ever.
    if (!next || next === cursor) break
    cursor = next
  }
  return ok(items)
}

/** Null: this was the last page. */
export function nextCursor({ meta }: Answer<unknown>): string | null {
  const page = meta?.page as { hasMore?: boolean; nextCursor?: string | null } | undefined
  return (page?.hasMore === true && page.nextCursor) || null
}
