// Makes a copy of the product as an approval would merge it. It has no installed packages, builds or keys that only this computer has:
// deployments have to build without them, too.

import { cp, mkdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { currentCode, inWorkTree, type StageTarget, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'

/** `work` gets the copy's folder, which is removed afterwards. */
export async function asMerged<T>(
  stageTarget: StageTarget,
  { env }: Pick<Drive, 'env'>,
  tree: Pick<Tree, 'path' | 'head'>,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  // Changes that aren't committed yet. An approval would commit them, so they belong to the copy.
  const { pending } = await currentCode(stageTarget, { env })
  const head = await tree.head()
  return inWorkTree(stageTarget.checkout, head ?? 'HEAD', async folder => {
    for (const path of pending) {
      const target = join(folder, path)
      await rm(target, { recursive: true, force: true })
      await mkdir(dirname(target), { recursive: true })
      await cp(join(tree.path, path), target, { recursive: true, verbatimSymlinks: true }).catch(
        ignoreMissing,
      )
    }
    return work(folder)
  })
}

/** A pending change may be that a file was deleted. Then it is missing in the copy, too. */
function ignoreMissing(error: NodeJS.ErrnoException): void {
  if (error.code !== 'ENOENT') throw error
}
