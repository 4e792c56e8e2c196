/** Why work in a repository can't go on, as a whole sentence for the user. */
export class GitError extends Error {
  override name = 'GitError'

  constructor(
    message: string,
    /** Two sides have changed the same lines. Trying again doesn't help: somebody has to resolve that. */
    readonly isConflict = false,
  ) {
    super(message)
  }
}

/** What others have pushed to a branch conflicts with the work here. */
export class ApartError extends GitError {
  constructor(
    /** The sentence that says what conflicts. What the user can do about it follows in the message. */
    readonly what: string,
    advice: string,
  ) {
    const isConflict = true
    super(`${what} ${advice}`, isConflict)
  }
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
