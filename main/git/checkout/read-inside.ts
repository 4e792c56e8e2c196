// Reads a file of a checkout. A repository comes from others, and its links may lead to the private files of whoever has
// cloned it: what they lead to must never become a document, a prompt or an upload.

import { constants } from 'node:fs'
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { isSecret } from '../commands/add'

/** A pipe in place of a file would be waited for. */
const MODE = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

const NO_FILE = ['ENOENT', 'ENOTDIR', 'EISDIR', 'ELOOP', 'ENXIO']

/**
 * Null when there is no such file in the checkout; its links may lead anywhere within it but into git's own folder and to
 * files of keys.
 * Rejects when it is there and can't be read.
 */
export const readInside = async (checkout: string, path: string): Promise<string | null> =>
  (await readBytesInside(checkout, path))?.toString('utf8') ?? null

/** The same for a file that is no text. */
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

/** Asked of the open file: a link that takes its place now changes nothing anymore. */
async function isInside(checkout: string, place: string, file: FileHandle): Promise<boolean> {
  const [root, real] = await Promise.all([realpath(checkout), realpath(place)])
  const names = relative(root, real).split(sep)
  if (join(root, ...names) !== real || names.some(name => name === '..' || name.toLowerCase() === '.git')) {
    return false
  }
  // The user's own keys lie in the checkout as well, and nobody else has them.
  if (isSecret(names.join('/')) && !isSecret(relative(checkout, place).split(sep).join('/'))) return false
  const [opened, found] = await Promise.all([file.stat({ bigint: true }), lstat(real, { bigint: true })])
  return opened.isFile() && opened.ino === found.ino && sameDisk(opened.dev, found.dev)
}

/** On Windows some versions of Node.js give an open file the disk's whole number, and a path its lower half alone. */
const sameDisk = (one: bigint, other: bigint): boolean =>
  BigInt.asUintN(32, one) === BigInt.asUintN(32, other)
