/**
 * Every view that comes is all new, though little in it is: what says the same as before stays the same object, so that
 * whatever shows it needn't be drawn again.
 */
export function reuse<T>(last: unknown, next: T): T
export function reuse(last: unknown, next: unknown): unknown {
  if (Object.is(last, next) || !isBranch(last) || !isBranch(next)) return next
  // Pushes have most of their parts in common, and a long conversation is compared but once.
  if (twins.get(next) === last) return last
  if (Array.isArray(last) !== Array.isArray(next)) return next
  const merged = Array.isArray(next) ? reuseList(last as unknown as unknown[], next) : reuseFields(last, next)
  if (merged === last) twins.set(next, last)
  return merged
}

const twins = new WeakMap<Branch, Branch>()

function reuseList(last: unknown[], next: unknown[]): unknown[] {
  const merged = next.map((each, at) => reuse(last[at], each))
  return last.length === next.length && merged.every((each, at) => Object.is(each, last[at])) ? last : merged
}

function reuseFields(last: Branch, next: Branch): Branch {
  const names = Object.keys(next)
  let same = names.length === Object.keys(last).length
  const merged: Branch = {}
  for (const name of names) {
    merged[name] = reuse(last[name], next[name])
    same &&= name in last && Object.is(merged[name], last[name])
  }
  return same ? last : merged
}

type Branch = Record<string, unknown>
const isBranch = (value: unknown): value is Branch => typeof value === 'object' && value !== null
