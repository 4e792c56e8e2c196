import type { Checkout } from '../checkout-types'
import { lockedGit } from './queue'
import { uncommittedChanges } from './written'

/** The files with changes of the user that aren't committed. They get into a commit only when the user names them. */
export const usersFiles = (checkout: Checkout): Promise<string[]> =>
  lockedGit(checkout, async handle => (await uncommittedChanges(handle)).users)
