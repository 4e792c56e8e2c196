// What people have done in a product's repository themselves, beside the application and its agents. They are asked
// about it by name before it goes anywhere.

/** A commit that is in a branch because of a person, and not because of the application or an agent. */
export interface OwnCommit {
  sha: string
  subject: string
  /** A stage has made the commit, but a person has merged it before anybody had approved it. */
  isDraft?: boolean
  /**
   * The application has made the commit, with these files: they changed while a command of an agent ran, and the agent doesn't name
   * them. Somebody may have saved them in that moment.
   */
  files?: string[]
  /** It merges others, and somebody has changed something in it. */
  isMerge?: boolean
}

/** A file that the user has changed and not committed. */
export interface UsersFile {
  path: string
  /** Whether it belongs to the product, as the user has said, or else as far as anybody can tell. */
  belongs: boolean
  /**
   * Whether an approval has to ask for it. The others stay as they are without a question: out of the product, unless
   * it `belongs`.
   */
  asks: boolean
  /** It changed while a command of an agent ran: nobody can tell whether that or the user has written it. */
  isUnsure?: boolean
  /** It is a private key: it stays out of the product whatever anybody says. */
  isKey?: boolean
}
