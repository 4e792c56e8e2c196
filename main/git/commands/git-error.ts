/** Why work in a repository can't go on, as a whole sentence for the user. */
export class GitError extends Error {
  override name = 'GitError'

  constructor(
    message: string,
    /** Two sides have changed the same: trying again leads nowhere. */
    readonly isConflict = false,
  ) {
    super(message)
  }
}

/** What others have pushed to a branch conflicts with the work here. */
export class ApartError extends GitError {
  constructor(
    readonly what: string,
    advice: string,
  ) {
    super(`${what} ${advice}`, true)
  }
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
