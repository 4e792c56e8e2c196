import { currentBranch } from './current-branch'
import { type CheckoutHandle, gitOrThrow } from './git'
import { localRef, remoteRef } from './refs'
import { tipInFile } from './tip-in-file'

export interface BranchTips {
  /** The commit that the branch ends with here; null when there is no such branch. */
  local: string | null
  /** The same on the remote, as last fetched. */
  remote: string | null
  /** The branch is checked out. */
  current: boolean
}

/** Where branches stand, read in one go. */
export async function branchTips(handle: CheckoutHandle, branches: string[]): Promise<BranchTips[]> {
  const refs = branches.flatMap(branch => [localRef(branch), remoteRef(branch)])
  const [tips, current] = await Promise.all([tipsOfRefs(handle, refs), currentBranch(handle)])
  return branches.map(branch => {
    const local = tips.get(localRef(branch)) ?? null
    return { local, remote: tips.get(remoteRef(branch)) ?? null, current: !!local && branch === current }
  })
}

async function tipsOfRefs(
  handle: CheckoutHandle,
  refs: string[],
): Promise<Map<string | undefined, string | null | undefined>> {
  const tips = await Promise.all(refs.map(ref => tipInFile(handle, ref)))
  if (!tips.includes(undefined)) return new Map(refs.map((ref, at) => [ref, tips[at]]))
  const list = await gitOrThrow(handle, ['for-each-ref', '--format=%(refname) %(objectname)', ...refs])
  return new Map(list.split('\n').map(line => [line.split(' ')[0], line.split(' ')[1]]))
}

/** The same for one branch. */
export async function tipsOf(handle: CheckoutHandle, branch: string): Promise<BranchTips> {
  const [tips] = await branchTips(handle, [branch])
  return tips ?? { local: null, remote: null, current: false }
}
