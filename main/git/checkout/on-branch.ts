import { currentBranch } from '../commands/current-branch'
import type { CheckoutHandle } from '../commands/git'
import { inSpareWorkTree, isSpareWorkTree } from './spare-work-tree'
import { goTo } from './switch-to'

/** Runs `work` with the branch checked out: in the folder if it is there already, else in a spare work tree. */
export async function onBranch<T>(
  handle: CheckoutHandle,
  branch: string,
  work: (handle: CheckoutHandle) => Promise<T>,
): Promise<T> {
  if ((await currentBranch(handle)) === branch) return work(handle)
  const switchAndWork = async (place: CheckoutHandle) => {
    await goTo(place, branch)
    return work(place)
  }
  return isSpareWorkTree(handle) ? switchAndWork(handle) : inSpareWorkTree(handle, switchAndWork)
}
