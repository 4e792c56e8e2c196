// Pushes to a page, without what the page has already. A stage's view is pushed several times a second while a program
// prints, and little of it is new each time.

import { isObject } from '../../../common/texts'
import type { News, Push } from './page'

/**
 * In characters. As long as a channel has only had shorter values, each is sent whole, and nothing is remembered of it.
 */
const SHORT_LENGTH = 2000

export interface Pushes {
  /** The message that brings the page's copy up to date. */
  next(channel: string, value: unknown): Push
  /** All of the last value once more, since the page has missed a message. Null: nothing is remembered of the channel. */
  again(channel: string): Push | null
}

/** For one load of the page: the next load begins without any copies. */
export function pushesOf(): Pushes {
  const lastByChannel = new Map<string, { at: number; value: unknown }>()
  let count = 0
  return {
    next(channel, value) {
      const last = lastByChannel.get(channel)
      if (!last && (JSON.stringify(value)?.length ?? 0) < SHORT_LENGTH) return { channel, value }

      const current = { at: ++count, value: copyOf(value, last?.value) }
      lastByChannel.set(channel, current)
      if (!last) return { channel, ...current }
      return { channel, at: current.at, since: last.at, news: newsOf(last.value, current.value) }
    },
    again(channel) {
      const last = lastByChannel.get(channel)
      return last ? { channel, ...last } : null
    },
  }
}

/**
 * The value as it would cross the bridge now, since what it was made from may change meanwhile. Parts that are frozen all
 * through can't change, and stand in the copy themselves: of a long conversation, only the newest words are copied again.
 */
function copyOf(value: unknown, lastCopy: unknown): unknown {
  if (value === lastCopy || typeof value !== 'object' || value === null) return value
  if ('toJSON' in value) return JSON.parse(JSON.stringify(value))
  if (Array.isArray(value)) {
    const lastItems = Array.isArray(lastCopy) ? lastCopy : []
    return value.map((item, index) => copyOf(item, lastItems[index]))
  }

  const lastFields = Object(lastCopy)
  const fields = Object.entries(value).filter(([, field]) => field !== undefined)
  const copies = fields.map(([name, field]) => [name, copyOf(field, lastFields[name])] as const)
  const isFrozenThrough =
    Object.isFrozen(value) && fields.every(([, field], index) => field === copies[index]![1])
  return isFrozenThrough ? value : Object.fromEntries(copies)
}

/**
 * What has changed from `last` to `next`: 0 for nothing, a list of one for a value that takes the old one's place, or only the
 * fields that have changed. Both values come from `copyOf`, so nobody changes them meanwhile.
 */
function newsOf(last: unknown, next: unknown): News {
  if (Object.is(last, next)) return 0
  if (Array.isArray(last) && Array.isArray(next)) return listNews(last, next)
  if (!isObject(last) || !isObject(next)) return [next]

  const names = Object.keys(next)
  const lastNames = Object.keys(last)
  const hasSameNames = names.length === lastNames.length && names.every((name, i) => name === lastNames[i])
  if (!hasSameNames) return [next]

  const changed = names.flatMap(name => {
    const news = newsOf(last[name], next[name])
    return news === 0 ? [] : [[name, news] as const]
  })
  return changed.length ? { changed } : 0
}

/** The oldest lines of a terminal make room for new ones: most of such a list has only moved towards its beginning. */
function listNews(last: unknown[], next: unknown[]): News {
  // The list has moved by so many entries if its new first entry and its old last one are both found at that distance.
  const movedBy = last.findIndex(
    (item, index) => newsOf(item, next[0]) === 0 && newsOf(last.at(-1), next[last.length - 1 - index]) === 0,
  )
  const from = Math.max(movedBy, 0)

  const changed: [number, News][] = []
  for (const [index, item] of next.entries()) {
    const isAdded = from + index >= last.length
    const news = isAdded ? ([item] as const) : newsOf(last[from + index], item)
    if (news !== 0) changed.push([index, news])
  }
  if (!changed.length && !from && last.length === next.length) return 0
  return { changed, from, length: next.length }
}

/** The page's copy with the news in it. Runs in the page, so it uses nothing from outside itself. */
export function applyNews(last: unknown, news: News): unknown {
  if (news === 0) return last
  if (!('changed' in news)) return news[0]

  const { changed, from = 0, length } = news
  if (length !== undefined) {
    const lastItems = last as unknown[]
    const items = lastItems.slice(from, from + length)
    for (const [index, itemNews] of changed) {
      items[Number(index)] = applyNews(lastItems[from + Number(index)], itemNews)
    }
    return items
  }

  const fields = new Map<string | number, unknown>(Object.entries(last as object))
  for (const [name, fieldNews] of changed) fields.set(name, applyNews(fields.get(name), fieldNews))
  return Object.fromEntries(fields)
}
