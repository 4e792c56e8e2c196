// Helps to read GitHub's answers. What an operation can't do without has to be there; other fields may be missing.

import { z } from 'zod'
import { GitHubError } from './github-error'

/** A text, or `otherwise` when the field is missing. */
export const text = (otherwise: string) => z.string().catch(otherwise)
export const maybeText = z.string().nullable().catch(null)
export const count = z.number().catch(0)

/** Throws when the answer doesn't fit the schema. */
export function readAs<T>(schema: z.ZodType<T>, body: unknown): T {
  const { data, success } = schema.safeParse(body)
  if (success) return data
  throw new GitHubError('github_refused', 'GitHub answered with something that Plovin can’t read.')
}

/** The entries that fit the schema. Others are left out, and anything but a list gives none. */
export function listOf<T>(schema: z.ZodType<T>, body: unknown): T[] {
  if (!Array.isArray(body)) return []
  return body.flatMap(entry => {
    const { data, success } = schema.safeParse(entry)
    return success ? [data] : []
  })
}
