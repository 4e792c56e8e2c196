// How failures travel inside this folder, and how they leave it.

import { fail, ok, type Result } from '../../core/result'

export class GitHubError extends Error {
  override name = 'GitHubError'

  constructor(
    /** What callers decide by: `not_connected`, `network_error`, `unavailable`, `rate_limited`, `not_found` … */
    readonly code: string,
    message: string,
  ) {
    super(message)
  }
}

export const unreachable = () =>
  new GitHubError('network_error', 'Couldn’t reach GitHub. Check the connection.')

/** What this operation can't do is its answer, with a sentence for the user. */
export const operation =
  <Args extends unknown[], T>(run: (...args: Args) => Promise<T>) =>
  async (...args: Args): Promise<Result<T>> => {
    try {
      return ok(await run(...args))
    } catch (error) {
      if (error instanceof GitHubError) return fail(error.code, error.message)
      throw error
    }
  }
