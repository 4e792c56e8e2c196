// Looks after files with keys while others' programs run in the folder. They are in no commit and in no stash, so whoever deletes or
// overwrites one takes the only copy there is.

import { constants, copyFile, cp, lstat, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isSecret } from '../commands/add'
import { type CheckoutHandle, must } from '../commands/git'
import { filesBelow, placeNextTo, versionsNextTo } from './out-of-the-way'
import { placeInside } from './place-inside'

const copiesOf = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'keys')

export async function copyKeys(handle: CheckoutHandle): Promise<void> {
  const list = async (...which: string[]) =>
    (await must(handle, ['ls-files', '--others', '--exclude-standard', '-z', ...which])).split('\0')
  // A folder that is ignored as a whole stands for all in it: what is installed there can be installed again.
  const others = [...(await list()), ...(await list('--ignored', '--directory'))]
  await rm(copiesOf(handle), { recursive: true, force: true })
  for (const path of others.filter(isSecret))
    if ((await lstat(join(handle.dir, path)).catch(() => null))?.isFile())
      await cp(join(handle.dir, path), join(copiesOf(handle), path), { preserveTimestamps: true })
}

/**
 * A file that is gone takes its place again. One that has lost a line of what it had gets the earlier version beside it, unless one there
 * has that line.
 */
export async function bringBackKeys(handle: CheckoutHandle): Promise<void> {
  for (const path of await filesBelow(copiesOf(handle))) {
    const copy = join(copiesOf(handle), path)
    const now = await readFile(join(handle.dir, path), 'utf8').catch(() => null)
    const isKept =
      now === null
        ? await putBack(handle, copy, path)
        : haveLinesOf([now, ...(await versionsNextTo(handle, path))], await readFile(copy, 'utf8'))
    if (!isKept) await placeNextTo(handle, copy, path)
  }
  await rm(copiesOf(handle), { recursive: true, force: true })
}

/** Never over anything: somebody may be saving it right now. */
const putBack = (handle: CheckoutHandle, copy: string, path: string): Promise<boolean> =>
  placeInside(handle, path)
    .then(place => copyFile(copy, place, constants.COPYFILE_EXCL))
    .then(
      () => true,
      () => false,
    )

function haveLinesOf(texts: readonly string[], before: string): boolean {
  const lines = new Set(texts.flatMap(text => text.split(/\r?\n/)).map(line => line.trim()))
  return before.split(/\r?\n/).every(line => lines.has(line.trim()))
}
