// The stage's files in the checkout's folder, while the stage has that to itself. None of them is written or read through a
// link that leads out of the repository.

import { readInside, type Tree, writeInside } from '../../../git'
import { DESIGN_MD } from './inventory'

/** The paths that belong to this stage. A folder stands for all files below it. */
export const OWN_PATHS: readonly string[] = ['.vask/design', DESIGN_MD]

export const isOwnFile = (path: string): boolean =>
  OWN_PATHS.some(own => path === own || path.startsWith(`${own}/`))

export const readFileOf = (tree: Tree, path: string): Promise<string | null> => readInside(tree.path, path)

/** With null in place of the text, the file is deleted. */
export const writeFileOf = (tree: Tree, path: string, text: string | null): Promise<void> =>
  writeInside(tree.path, path, text)
