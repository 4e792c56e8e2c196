// Several people may sign in to this application on one computer. When one of them signs in to another service, that belongs
// to them alone, and stands in a file of their own.

import { createHash } from 'node:crypto'
import { lastAccountId } from './id-token'

interface OwnSignIn<T> {
  /** The end of the file's name, which says whose it is. Empty for the first person on this computer. */
  whose: string
  /** What is in the file. Null: nothing. */
  kept: T | null
  /** The id of the user. Null: nobody is signed in. */
  account: string | null
}

/**
 * Finds the user's own file, with what is in it. The first person on a computer has the plain file, and whoever comes after
 * them one with an ending; the plain file says whose it is, unless it was written before anybody was known to be signed in.
 * Work that was begun for somebody names their `account`: they may have signed out since.
 */
export async function ownSignIn<T extends { owner?: string }>(
  read: (whose: string) => Promise<T | null>,
  account = lastAccountId(),
): Promise<OwnSignIn<T>> {
  const ending = account && `-${createHash('sha256').update(account).digest('hex').slice(0, 16)}`
  if (ending) {
    const kept = await read(ending)
    if (kept) return { whose: ending, kept, account }
  }

  const plainFile = await read('')
  const belongsToOther = Boolean(plainFile?.owner) && plainFile?.owner !== account
  if (ending && belongsToOther) return { whose: ending, kept: null, account }
  return { whose: '', kept: plainFile, account }
}
