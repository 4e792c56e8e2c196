// The files that the user has changed and not committed, and what they have said of them: some belong to the product, others
// are nobody else's business.

import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import type { UsersFile } from '../../../common/repositories'
import type { Checkout } from '../checkout-types'
import { SUBMODULE_MODE } from '../commands/add'
import type { CheckoutHandle } from '../commands/git'
import { lockedGit } from './queue'
import { uncommittedChanges } from './written'

/**
 * The files with changes of the user that aren't committed. They get into a commit only when the user names them. Those into which
 * an agent has written as well probably belong to the product: without them, its work is missing there.
 */
export const usersFiles = (checkout: Checkout): Promise<UsersFile[]> =>
  lockedGit(checkout, async handle => {
    const { users, shared } = await uncommittedChanges(handle)
    return users.map(path => ({ path, belongs: shared.includes(path) }))
  })

/** By path: whether the file belongs to the product. */
type Choices = Record<string, boolean>

const choicesFile = ({ gitDir }: Pick<CheckoutHandle, 'gitDir'>) =>
  join(gitDir, 'plovin', 'users-choices.json')

async function readChoices(handle: Pick<CheckoutHandle, 'gitDir'>): Promise<Choices> {
  try {
    return JSON.parse(await readFile(choicesFile(handle), 'utf8'))
  } catch {
    return {}
  }
}

/** Keeps what the user has said of their uncommitted files. What they have said of others before doesn't count any more. */
export const chooseFiles = (checkout: Checkout, choices: Choices): Promise<void> =>
  lockedGit(checkout, handle => writeChoices(handle, choices))

/**
 * Keeps that the product was approved without the user's uncommitted files. What they change only after that may mend something,
 * and is asked for again.
 */
export const noteLeftOut = (checkout: Checkout): Promise<void> =>
  lockedGit(checkout, async handle => {
    const { users } = await uncommittedChanges(handle)
    await writeChoices(handle, Object.fromEntries(users.map(path => [path, false])))
  })

async function writeChoices(handle: Pick<CheckoutHandle, 'gitDir'>, choices: Choices): Promise<void> {
  await mkdir(dirname(choicesFile(handle)), { recursive: true })
  replaceFile(choicesFile(handle), JSON.stringify(choices))
}

/**
 * Gives a test whether a file of the user belongs to the product, as far as they have said. Else it does when it was part of
 * the product before they changed it: a new file may be anything, also a key.
 */
export async function belongsFinder(
  handle: Pick<CheckoutHandle, 'gitDir'>,
): Promise<(path: string, committed: string | undefined) => boolean> {
  const choices = await readChoices(handle)
  // A submodule often stands at a commit that only this computer has.
  return (path, committed) =>
    choices[path] ?? (committed !== undefined && !committed.startsWith(SUBMODULE_MODE))
}
