// What of a long push the page doesn't have yet. A stage's view comes several times a second while a program prints, and little
// of it is new each time.

import { isObject } from '../../../common/texts'
import type { News, Push } from './page'

/** A short text is sent as it is. */
const KEPT_LENGTH = 2000

export interface Pushes {
  /** The message that brings the page's copy up to date. */
  next(channel: string, value: unknown): Push
  /** The page hasn't got what it was sent: all of it, once more. */
  again(channel: string): Push | null
}

/** For one load of the page. */
export function pushesOf(): Pushes {
  const kept = new Map<string, { at: number; value: unknown }>()
  let count = 0
  return {
    next(channel, value) {
      const last = kept.get(channel)
      if (!last && (JSON.stringify(value)?.length ?? 0) < KEPT_LENGTH) return { channel, value }
      const known = { at: ++count, value: copyOf(value, last?.value) }
      kept.set(channel, known)
      return last
        ? { channel, at: known.at, since: last.at, news: newsOf(last.value, known.value) }
        : { channel, ...known }
    },
    again(channel) {
      const known = kept.get(channel)
      return known ? { channel, ...known } : null
    },
  }
}

/**
 * The value as it would cross the bridge now: what it was made from may change meanwhile. What is frozen all through can't, and
 * stands in the copy itself: of a long conversation, nothing but the newest words is looked at again.
 */
function copyOf(value: unknown, last: unknown): unknown {
  if (value === last || typeof value !== 'object' || value === null) return value
  if ('toJSON' in value) return JSON.parse(JSON.stringify(value))
  if (Array.isArray(value)) {
    const before = Array.isArray(last) ? last : []
    return value.map((each, at) => copyOf(each, before[at]))
  }
  const before = Object(last)
  const fields = Object.entries(value).filter(([, each]) => each !== undefined)
  const copies = fields.map(([name, each]) => [name, copyOf(each, before[name])] as const)
  const isSettled = Object.isFrozen(value) && fields.every(([, each], at) => each === copies[at]![1])
  return isSettled ? value : Object.fromEntries(copies)
}

/** What has changed from `last` to `next`. Both come from `copyOf`, so nobody changes them meanwhile. */
function newsOf(last: unknown, next: unknown): News {
  if (Object.is(last, next)) return 0
  if (Array.isArray(last) && Array.isArray(next)) return listNews(last, next)
  if (!isObject(last) || !isObject(next)) return [next]
  const names = Object.keys(next)
  const known = Object.keys(last)
  if (names.length !== known.length || names.some((name, at) => name !== known[at])) return [next]
  const changed = names.flatMap(name => {
    const news = newsOf(last[name], next[name])
    return news === 0 ? [] : [[name, news] as const]
  })
  return changed.length ? { changed } : 0
}

/** The oldest lines of a terminal make room for new ones: most of it has only moved. */
function listNews(last: unknown[], next: unknown[]): News {
  const moved = last.findIndex(
    (each, at) => newsOf(each, next[0]) === 0 && newsOf(last.at(-1), next[last.length - 1 - at]) === 0,
  )
  const from = Math.max(moved, 0)
  const changed: [number, News][] = []
  for (const [at, each] of next.entries()) {
    const news = from + at < last.length ? newsOf(last[from + at], each) : ([each] as const)
    if (news !== 0) changed.push([at, news])
  }
  if (!changed.length && !from && last.length === next.length) return 0
  return { changed, from, length: next.length }
}
