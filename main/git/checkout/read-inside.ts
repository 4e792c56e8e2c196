// Reads files of a checkout without following links out of it. A repository comes from others, and its links may lead
// to private files of the user, which must never get into a document, a prompt or an upload.

import { constants } from 'node:fs'
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { isSecret } from '../commands/add'

/** Without waiting: a pipe in place of a file would never give an answer. */
const MODE = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** Errors that mean that there is no such file. */
const NO_FILE = ['ENOENT', 'ENOTDIR', 'EISDIR', 'ELOOP', 'ENXIO']

/**
 * A file's text. Null when the checkout has no such file. Links are followed within the checkout, but not into git's
 * own folder or to files with keys. Throws when the file is there and can't be read.
 */
export const readInside = async (checkout: string, path: string): Promise<string | null> =>
  (await readBytesInside(checkout, path))?.toString('utf8') ?? null

/** The content of any file, on the same terms as `readInside`. */
export async function readBytesInside(checkout: string, path: string): Promise<Buffer | null> {
  let file: FileHandle | null = null
  try {
    const place = join(checkout, path)
    file = await open(place, MODE)
    return (await isInside(checkout, place, file)) ? await file.readFile() : null
  } catch (error) {
    if (NO_FILE.includes((error as NodeJS.ErrnoException).code ?? '')) return null
    throw error
  } finally {
    await file?.close()
  }
}

/**
 * Whether the open file is one of the checkout. Checked after it was opened, so that a link can't take its place in
 * between.
 */
async function isInside(checkout: string, place: string, file: FileHandle): Promise<boolean> {
  const [root, real] = await Promise.all([realpath(checkout), realpath(place)])
  const names = relative(root, real).split(sep)
  if (join(root, ...names) !== real || names.some(name => name === '..' || name.toLowerCase() === '.git')) {
    return false
  }
  // A link with a harmless name mustn't lead to the user's keys in the checkout.
  if (isSecret(names.join('/')) && !isSecret(relative(checkout, place).split(sep).join('/'))) return false
  const [opened, found] = await Promise.all([file.stat({ bigint: true }), lstat(real, { bigint: true })])
  return opened.isFile() && opened.ino === found.ino && sameDisk(opened.dev, found.dev)
}

/** On Windows some versions of Node.js give an open file the disk's whole number, and a path its lower half alone. */
const sameDisk = (one: bigint, other: bigint): boolean =>
  BigInt.asUintN(32, one) === BigInt.asUintN(32, other)
