/**
 * Every view that comes is all new, though little in it is: what says the same as before stays the same object, so that
 * whatever shows it needn't be drawn again.
 */
export function reuse<T>(last: unknown, next: T): T
export function reuse(last: unknown, next: unknown): unknown {
  if (Object.is(last, next) || !isBranch(last) || !isBranch(next)) return next
  if (Array.isArray(last) !== Array.isArray(next)) return next
  const names = Object.keys(next)
  let same = names.length === Object.keys(last).length
  const merged = (Array.isArray(next) ? [] : {}) as Branch
  for (const name of names) {
    merged[name] = reuse(last[name], next[name])
    same &&= name in last && Object.is(merged[name], last[name])
  }
  return same ? last : merged
}

type Branch = Record<string, unknown>
const isBranch = (value: unknown): value is Branch => typeof value === 'object' && value !== null
