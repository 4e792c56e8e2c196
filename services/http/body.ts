// Reading what a request brings. Whatever doesn't have the expected form is refused with a sentence that names it.

import { type ZodType, z } from 'zod'
import type { Request } from './caller'
import { Refusal } from './refusal'

/** A time in any ISO 8601 form, kept in the one form that sorts. */
export const Time = z.iso.datetime({ offset: true }).transform(text => new Date(text).toISOString())

const LARGEST = 2 ** 31 - 1
/** A whole number that fits into a column of both databases. */
export const Whole = z.int().min(-LARGEST).max(LARGEST)

/** How long something took, or how many there were: some clients send halves. */
export const Amount = z.number().min(0).max(Number.MAX_SAFE_INTEGER).transform(Math.round)

/** A refusal names no more problems than this: nobody reads more of them. */
const MOST_ISSUES = 100

/** For `JSON.parse`, which calls it with every value. */
const withoutNul = (_key: string, value: unknown) =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '') : value

/** Reads the request's JSON and checks it by the schema. An empty body counts as {}. */
export async function readBody<T>(c: { req: Pick<Request['req'], 'text'> }, schema: ZodType<T>): Promise<T> {
  const text = await c.req.text()
  let body: unknown
  try {
    // Neither database keeps a NUL character in a text, so none gets further than here.
    body = text === '' ? {} : JSON.parse(text, text.includes('\\u0000') ? withoutNul : undefined)
  } catch {
    throw new Refusal('validation_failed', 'The request is not readable JSON.')
  }

  const parsed = schema.safeParse(body)
  if (parsed.success) return parsed.data
  const issues = parsed.error.issues
    .slice(0, MOST_ISSUES)
    .map(issue => ({ field: issue.path.join('.'), issue: issue.message }))
  throw new Refusal('validation_failed', sentenceFor(issues[0]), { issues })
}

function sentenceFor(problem: { field: string; issue: string } | undefined): string {
  if (!problem) return 'The request is not complete.'
  return problem.field ? `${problem.field}: ${problem.issue}` : problem.issue
}

/** A whole number from the query. One that is out of range becomes the nearest that is allowed. */
export function queryNumber(c: Request, name: string, range: { min: number; max: number; default: number }) {
  const value = Number(c.req.query(name) || Number.NaN)
  return Number.isFinite(value) ? Math.min(range.max, Math.max(range.min, Math.trunc(value))) : range.default
}

/** The serial of the row after which a list goes on. Null: from its beginning. */
export function queryCursor(c: Request, name = 'cursor'): number | null {
  const cursor = c.req.query(name)
  if (!cursor) return null
  if (!/^\d{1,15}$/.test(cursor)) {
    throw new Refusal('validation_failed', 'This list can’t be continued from here. Load it again.')
  }
  return Number(cursor)
}
