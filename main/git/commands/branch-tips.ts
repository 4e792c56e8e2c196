import { currentBranch } from './current-branch'
import { type CheckoutHandle, must } from './git'
import { localRef, remoteRef } from './refs'
import { tipInFile } from './tip-in-file'

export interface BranchTips {
  /** The commit that the branch ends with here; null when there is no such branch. */
  local: string | null
  /** The commit that the branch ends with on the remote, as last fetched; null when it isn't there. */
  remote: string | null
  /** Whether the branch is checked out. */
  current: boolean
}

/** The last commits of several branches, in the same order. */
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
  if (!tips.includes(undefined)) return new Map(refs.map((ref, index) => [ref, tips[index]]))

  // Some can't be read from git's files, so git is asked.
  const list = await must(handle, ['for-each-ref', '--format=%(refname) %(objectname)', ...refs])
  return new Map(list.split('\n').map(line => [line.split(' ')[0], line.split(' ')[1]]))
}

export async function tipsOf(handle: CheckoutHandle, branch: string): Promise<BranchTips> {
  const [tips] = await branchTips(handle, [branch])
  return tips ?? { local: null, remote: null, current: false }
}
