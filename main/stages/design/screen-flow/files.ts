// The stage's files in the checkout's folder, while the stage has that to itself. None of them is written or read through a
// link that leads out of the repository.

import { rm } from 'node:fs/promises'
import { replaceFile } from '../../../core/replace-file'
import { placeInside, readInside, type Tree } from '../../../git'
import { DESIGN_MD } from './inventory'

/** A folder stands for all below it. */
export const OWN_PATHS: readonly string[] = ['.vask/design', DESIGN_MD]

export const isOwnFile = (path: string): boolean =>
  OWN_PATHS.some(own => path === own || path.startsWith(`${own}/`))

export const readFileOf = (tree: Tree, path: string): Promise<string | null> => readInside(tree.path, path)

/** Null: there is to be no such file. */
export async function writeFileOf(tree: Tree, path: string, text: string | null): Promise<void> {
  const place = await placeInside({ dir: tree.path, display: 'the repository' }, path)
  if (text === null) await rm(place, { force: true })
  else replaceFile(place, text)
}

/** Files as they are now, and the step that brings them back. */
export async function setAside(tree: Tree, paths: readonly string[]): Promise<() => Promise<void>> {
  const texts = await Promise.all(paths.map(path => readFileOf(tree, path)))
  return async () => {
    for (const [at, path] of paths.entries())
      if ((await readFileOf(tree, path)) !== texts[at]) await writeFileOf(tree, path, texts[at] ?? null)
  }
}
