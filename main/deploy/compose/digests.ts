// What the files of a repository hold, in a few letters each: by them it is known what has changed since the last version.

import { createHash } from 'node:crypto'
import { lstat, readdir, readFile, readlink } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'

const DIGEST_LENGTH = 12

/** By the path in the repository, of all files at or below the given ones. An empty path stands for the whole repository. */
export async function digestsOf(repo: string, paths: Iterable<string>): Promise<Map<string, string>> {
  const digests = new Map<string, string>()
  for (const path of paths) {
    const found = await lstat(join(repo, path))
    const entries = found.isDirectory()
      ? await readdir(join(repo, path), { recursive: true, withFileTypes: true })
      : null
    const files = entries
      ? entries.filter(entry => !entry.isDirectory()).map(entry => join(entry.parentPath, entry.name))
      : [join(repo, path)]
    for (const file of files) {
      const name = relative(repo, file).replaceAll(sep, '/')
      // On the host, each line of a list is a file.
      if (/(?:^|\/)\.git(?:\/|$)|[\r\n]/.test(name) || digests.has(name)) continue
      const { mode } = await lstat(file)
      const hash = createHash('sha256').update(mode.toString(8))
      hash.update((mode & 0o170000) === 0o120000 ? await readlink(file) : await readFile(file))
      digests.set(name, hash.digest('hex').slice(0, DIGEST_LENGTH))
    }
  }
  return digests
}

export const isAtOrBelow = (path: string, place: string): boolean =>
  !place || path === place || path.startsWith(`${place}/`)
