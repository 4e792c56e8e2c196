// Failures of GitHub: thrown as a `GitHubError` within this folder, and given to callers outside as a `Result`.

import { Failed, newFailure, ok, type Result } from '../../core/result'

export class GitHubError extends Failed {
  override name = 'GitHubError'

  constructor(
    /** What callers decide by: `not_connected`, `network_error`, `unavailable`, `rate_limited`, `not_found` … */
    readonly code: string,
    message: string,
    /** How long to wait, when GitHub's rate limit is reached. */
    waitMs?: number,
  ) {
    const failure = newFailure(code, message, AT_PROVIDERS.includes(code) ? { open: 'repositories' } : null)
    super(waitMs === undefined ? failure : { ...failure, data: { waitMs } })
  }
}

/** Codes of errors that the user mends under Settings → Repository providers. */
const AT_PROVIDERS = ['not_connected', 'config_missing']

export const unreachable = () =>
  new GitHubError('network_error', 'Couldn’t reach GitHub. Check the connection.')

/** Makes a function answer a `Result`: a `GitHubError` that it throws becomes the failure, with a sentence for the user. */
export const operation =
  <Args extends unknown[], T>(run: (...args: Args) => Promise<T>) =>
  async (...args: Args): Promise<Result<T>> => {
    try {
      return ok(await run(...args))
    } catch (error) {
      if (error instanceof GitHubError) return { ok: false, error: error.failure }
      throw error
    }
  }
