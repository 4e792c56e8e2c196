// Knows private keys by the line with which they begin, in whichever file they stand.

const PRIVATE_KEY = /-----BEGIN[A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/
/** The same pattern in the form that `git grep` understands. */
export const PRIVATE_KEY_PATTERN = '-----BEGIN[A-Z0-9 ]*PRIVATE KEY( BLOCK)?-----'

export const hasPrivateKey = (text: string): boolean => PRIVATE_KEY.test(text)

/**
 * A whole private key behind such a line. Code that only reads keys has the line alone. In JSON and in code, quotes and "\n" stand
 * between the lines, and an encrypted key begins with how it is encrypted.
 */
const WHOLE_KEY =
  /-----BEGIN[A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----(?:\\[rn]|[\s'"`+,]|[A-Z][\w-]+: [^\n]*\n)*[\w+/=]{40}|^PuTTY-User-Key-File-\d/

export const hasWholeKey = (text: string): boolean => WHOLE_KEY.test(text)
