import { lstat, mkdir } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'

/** Where a file of the repository is written. Neither its path nor a link in the repository leads out of it. */
export async function placeInside(
  { dir, display }: Pick<CheckoutHandle, 'dir' | 'display'>,
  path: string,
): Promise<string> {
  const refused = new GitError(`${path} isn’t a place for a file in ${display}.`)
  const place = resolve(dir, path)
  const [first = '', ...others] = relative(dir, place).split(sep)
  if (!first || first === '..' || first.toLowerCase() === '.git' || resolve(dir, first) === first) {
    throw refused
  }
  let folder = dir
  for (const name of [first, ...others].slice(0, -1)) {
    folder = join(folder, name)
    if ((await lstat(folder).catch(() => null))?.isSymbolicLink()) throw refused
  }
  await mkdir(dirname(place), { recursive: true })
  return place
}
