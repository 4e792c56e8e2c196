/**
 * Every answer of the main process is made of new objects, though little in it has changed. `reuse` puts the last answer's objects
 * in the place of those that say the same, so that what shows them needn't be drawn again.
 */
export function reuse<T>(last: unknown, next: T): T
export function reuse(last: unknown, next: unknown): unknown {
  if (Object.is(last, next) || !isBranch(last) || !isBranch(next)) return next
  // Of a pushed view, the parts that didn't change are the same objects as in the push before. So a long conversation is compared
  // only once, and not with each word that is added to it.
  if (reusedFor.get(next) === last) return last
  if (Array.isArray(last) !== Array.isArray(next)) return next
  const merged = Array.isArray(next) ? reuseList(last as unknown as unknown[], next) : reuseFields(last, next)
  if (merged === last) reusedFor.set(next, last)
  return merged
}

/** The objects that needn't be shown, since an earlier one says the same. Each leads to that earlier one. */
const reusedFor = new WeakMap<Branch, Branch>()

function reuseList(last: unknown[], next: unknown[]): unknown[] {
  const merged = next.map((item, index) => reuse(last[index], item))
  const isSame = last.length === next.length && merged.every((item, index) => Object.is(item, last[index]))
  return isSame ? last : merged
}

function reuseFields(last: Branch, next: Branch): Branch {
  const names = Object.keys(next)
  let isSame = names.length === Object.keys(last).length
  const merged: Branch = {}
  for (const name of names) {
    merged[name] = reuse(last[name], next[name])
    isSame &&= name in last && Object.is(merged[name], last[name])
  }
  return isSame ? last : merged
}

/** An object or a list: what has parts that can be reused. */
type Branch = Record<string, unknown>
const isBranch = (value: unknown): value is Branch => typeof value === 'object' && value !== null
