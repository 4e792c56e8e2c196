import { lstat, mkdir } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'

/**
 * The absolute path for writing a file of the repository, whose folder it makes. Throws when the path or a link in the
 * repository leads out of it, or into git's own folder.
 */
export async function placeInside(
  { dir, display }: Pick<CheckoutHandle, 'dir' | 'display'>,
  path: string,
): Promise<string> {
  const refusal = new GitError(`${path} isn’t a place for a file in ${display}.`)
  const place = resolve(dir, path)
  const inside = relative(dir, place)
  const [first = '', ...rest] = inside.split(sep)
  // On Windows, the way to another drive is an absolute path.
  const isOutside = !first || first === '..' || isAbsolute(inside)
  if (isOutside || first.toLowerCase() === '.git') throw refusal

  let folder = dir
  for (const name of [first, ...rest].slice(0, -1)) {
    folder = join(folder, name)
    if ((await lstat(folder).catch(() => null))?.isSymbolicLink()) throw refusal
  }
  await mkdir(dirname(place), { recursive: true })
  return place
}
