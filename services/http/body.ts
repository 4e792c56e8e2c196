// Reading what a request brings. Whatever doesn't have the expected form is refused with a sentence that names it.

import { type ZodType, z } from 'zod'
import type { Request } from './caller'
import { Refusal } from './refusal'

/** A time in any ISO 8601 form, kept in the one form that sorts. */
export const Time = z.iso.datetime({ offset: true }).transform(text => new Date(text).toISOString())

const LARGEST = 2 ** 31 - 1
/** A whole number that both databases keep. */
export const Whole = z.int().min(-LARGEST).max(LARGEST)

/** How long something took, or how many there were: some clients send halves. */
export const Amount = z.number().min(0).max(Number.MAX_SAFE_INTEGER).transform(Math.round)

/** Nobody reads more of them. */
const MOST_ISSUES = 100

const withoutNul = (_key: string, value: unknown) =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '') : value

export async function readBody<T>(c: { req: Pick<Request['req'], 'text'> }, schema: ZodType<T>): Promise<T> {
  const text = await c.req.text()
  let body: unknown
  try {
    // Neither database keeps a NUL character in a text, so none gets further than here.
    body = text === '' ? {} : JSON.parse(text, text.includes('\\u0000') ? withoutNul : undefined)
  } catch {
    throw new Refusal('validation_failed', 'The request is not readable JSON.')
  }
  const read = schema.safeParse(body)
  if (read.success) return read.data
  const issues = read.error.issues
    .slice(0, MOST_ISSUES)
    .map(issue => ({ field: issue.path.join('.'), issue: issue.message }))
  const first = issues[0]
  throw new Refusal(
    'validation_failed',
    first ? (first.field ? `${first.field}: ${first.issue}` : first.issue) : 'The request is not complete.',
    { issues },
  )
}

export function queryNumber(c: Request, name: string, range: { min: number; max: number; default: number }) {
  const value = Number(c.req.query(name) || Number.NaN)
  return Number.isFinite(value) ? Math.min(range.max, Math.max(range.min, Math.trunc(value))) : range.default
}

/** The serial of the row that a list is continued from; null where it begins. */
export function queryCursor(c: Request, name = 'cursor'): number | null {
  const cursor = c.req.query(name)
  if (!cursor) return null
  if (!/^\d{1,15}$/.test(cursor)) {
    throw new Refusal('validation_failed', 'This list can’t be continued from here. Load it again.')
  }
  return Number(cursor)
}
