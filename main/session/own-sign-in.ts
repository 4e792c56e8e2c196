// Several people may sign in to this application on one computer. What another service has let one of them do belongs to
// them alone.

import { createHash } from 'node:crypto'
import { lastAccountId } from './id-token'

interface OwnSignIn<T> {
  /** What the name of its file ends with. */
  whose: string
  kept: T | null
  /** Null: nobody is signed in. */
  account: string | null
}

/**
 * The first person on a computer has the plain file, and whoever comes after them one of their own. Older files don't say whose
 * they are. `account`: of what was begun for somebody, who may have left since.
 */
export async function ownSignIn<T extends { owner?: string }>(
  read: (whose: string) => Promise<T | null>,
  account = lastAccountId(),
): Promise<OwnSignIn<T>> {
  const own = account && `-${createHash('sha256').update(account).digest('hex').slice(0, 16)}`
  const kept = own ? await read(own) : null
  if (own && kept) return { whose: own, kept, account }
  const plain = await read('')
  const isTheirs = plain?.owner && plain.owner !== account
  return own && isTheirs ? { whose: own, kept: null, account } : { whose: '', kept: plain, account }
}
