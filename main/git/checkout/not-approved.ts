import type { OwnCommit } from '../../../common/repositories'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { localRef, remoteRef } from '../commands/refs'
import { ownCommits } from '../commands/whose-commits'

/**
 * What somebody has committed on the base branch here themselves, and no approval has brought along yet. A new clone has that branch
 * checked out, so whoever tries something there does it on the branch that everybody gets.
 */
export async function notApproved(handle: CheckoutHandle, base: string): Promise<OwnCommit[]> {
  const { local, remote } = await tipsOf(handle, base)
  if (!local || !remote || local === remote) return []
  const [ours, theirs] = [localRef(base), remoteRef(base)]
  // Whoever approves something is shown all that goes along with it.
  const merges = ['--first-parent', '--merges', '--grep=^Plovin-Project: ']
  const seen = await must(handle, ['log', '-1', ...merges, '--format=%H', `${theirs}..${ours}`, '--'])
  return ownCommits(handle, ours, '--not', theirs, ...seen.split('\n').filter(Boolean))
}
