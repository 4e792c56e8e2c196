// The product as an approval would merge it, in a copy beside the checkout: there is no package, build or key that only this computer
// has. A deployment builds from no more.

import { cp, mkdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { currentCode, inWorkTree, type StageTarget, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'

/** `work` gets the copy's folder, which is gone afterwards. */
export async function asMerged<T>(
  target: StageTarget,
  { env }: Pick<Drive, 'env'>,
  tree: Pick<Tree, 'path' | 'head'>,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const { pending } = await currentCode(target, { env })
  const head = await tree.head()
  return inWorkTree(target.checkout, head ?? 'HEAD', async folder => {
    for (const path of pending) {
      const place = join(folder, path)
      await rm(place, { recursive: true, force: true })
      await mkdir(dirname(place), { recursive: true })
      await cp(join(tree.path, path), place, { recursive: true, verbatimSymlinks: true }).catch(ignoreMissing)
    }
    return work(folder)
  })
}

/** The file was deleted: so it is in the copy. */
function ignoreMissing(error: NodeJS.ErrnoException): void {
  if (error.code !== 'ENOENT') throw error
}
