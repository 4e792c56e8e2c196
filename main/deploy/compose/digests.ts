// Short digests of a repository's files: by them it is known which have changed since the last version.

import { createHash } from 'node:crypto'
import { lstat, readdir, readFile, readlink } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'

const DIGEST_LENGTH = 12

/**
 * The digests of all files at or below the given paths, by each file's path in the repository. An empty path stands for the whole
 * repository.
 */
export async function digestsOf(repo: string, paths: Iterable<string>): Promise<Map<string, string>> {
  const digests = new Map<string, string>()
  for (const path of paths) {
    for (const file of await filesBelow(join(repo, path))) {
      const name = relative(repo, file).replaceAll(sep, '/')
      const isGits = /(?:^|\/)\.git(?:\/|$)/.test(name)
      // The host gets the names in a list with a line for each, which a name with a line break would spoil.
      const fitsLine = !/[\r\n]/.test(name)
      if (isGits || !fitsLine || digests.has(name)) continue
      digests.set(name, await digestOf(file))
    }
  }
  return digests
}

async function filesBelow(path: string): Promise<string[]> {
  const stats = await lstat(path)
  if (!stats.isDirectory()) return [path]
  const entries = await readdir(path, { recursive: true, withFileTypes: true })
  return entries.filter(entry => !entry.isDirectory()).map(entry => join(entry.parentPath, entry.name))
}

/** Of the file's mode and contents. A link counts by where it leads. */
async function digestOf(file: string): Promise<string> {
  const stats = await lstat(file)
  const contents = stats.isSymbolicLink() ? await readlink(file) : await readFile(file)
  const hash = createHash('sha256').update(stats.mode.toString(8)).update(contents)
  return hash.digest('hex').slice(0, DIGEST_LENGTH)
}

/** An empty `folder` is the whole repository. */
export const isAtOrBelow = (path: string, folder: string): boolean =>
  !folder || path === folder || path.startsWith(`${folder}/`)
