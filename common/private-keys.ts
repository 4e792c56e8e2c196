// Knows private keys by the line with which they begin, in whichever file they stand.

const PRIVATE_KEY = /-----BEGIN[A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/
/** The same pattern in the form that `git grep` understands. */
export const PRIVATE_KEY_PATTERN = '-----BEGIN[A-Z0-9 ]*PRIVATE KEY( BLOCK)?-----'

export const hasPrivateKey = (text: string): boolean => PRIVATE_KEY.test(text)
