// How GitHub's answers are read: what an operation can't do without must be there, anything else may be missing.

import { z } from 'zod'
import { GitHubError } from './github-error'

export const text = (otherwise: string) => z.string().catch(otherwise)
export const maybeText = z.string().nullable().catch(null)
export const count = z.number().catch(0)

export function readAs<T>(schema: z.ZodType<T>, body: unknown): T {
  const { data, success } = schema.safeParse(body)
  if (success) return data
  throw new GitHubError('github_refused', 'GitHub answered with something that Plovin can’t read.')
}

/** What is no list, or no such entry in it, is left out. */
export function listOf<T>(schema: z.ZodType<T>, body: unknown): T[] {
  if (!Array.isArray(body)) return []
  return body.flatMap(entry => {
    const { data, success } = schema.safeParse(entry)
    return success ? [data] : []
  })
}
