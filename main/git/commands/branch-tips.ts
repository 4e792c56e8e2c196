import { type CheckoutHandle, must } from './git'
import { localRef, remoteRef } from './refs'

export interface BranchTips {
  /** The commit that the branch ends with here; null when there is no such branch. */
  local: string | null
  /** The same on the remote, as last fetched. */
  remote: string | null
  /** It is checked out. */
  current: boolean
}

/** Where branches stand, read in one go. */
export async function branchTips(handle: CheckoutHandle, branches: string[]): Promise<BranchTips[]> {
  const refs = branches.flatMap(branch => [localRef(branch), remoteRef(branch)])
  const list = await must(handle, ['for-each-ref', '--format=%(refname) %(objectname) %(HEAD)', ...refs])
  const found = new Map(list.split('\n').map(line => [line.split(' ', 1)[0], line.split(' ')] as const))
  const tip = (ref: string) => found.get(ref)?.[1] ?? null
  return branches.map(branch => ({
    local: tip(localRef(branch)),
    remote: tip(remoteRef(branch)),
    current: found.get(localRef(branch))?.[2] === '*',
  }))
}

/** The same for one branch. */
export async function tipsOf(handle: CheckoutHandle, branch: string): Promise<BranchTips> {
  const [tips] = await branchTips(handle, [branch])
  return tips ?? { local: null, remote: null, current: false }
}
