// What somebody has committed on a stage's branch themselves. The folder is switched to that branch under their hands, and an approval
// would merge and publish what they had meant for nobody yet.

import type { OwnCommit } from '../../../common/repositories'
import { resolveBase } from '../checkout/base-branch'
import { notApproved } from '../checkout/not-approved'
import { open } from '../checkout/open'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { ownCommits } from '../commands/whose-commits'
import type { StageTarget } from '../stage-branches/records'
import { branchOfWork } from './names'
import type { PhaseTarget } from './records'

/** Whoever approves waits for it. Offline, what is known here has to do. */
const FETCH_MS = 5000

/**
 * Read beside the checkout's queue, the newest first. `fetches`: for an approval, which merges what colleagues have pushed to the branch by
 * then.
 */
export async function ownWork(
  target: StageTarget | PhaseTarget,
  { fetches = false } = {},
): Promise<OwnCommit[]> {
  const handle = await open(target.checkout)
  if (fetches) await fetch(handle, FETCH_MS)
  const base = await resolveBase(handle, target.project.facts.branch)
  const [merged, branch] = [
    await tipsOf(handle, base),
    await tipsOf(handle, await branchOfWork(handle, target)),
  ]
  const tips = [branch.local, branch.remote].filter(tip => tip !== null)
  const known = [merged.local, merged.remote].filter(tip => tip !== null)
  const onBranch = tips.length && known.length ? await ownCommits(handle, [...tips, '--not', ...known]) : []
  return [...onBranch, ...(await notApproved(handle, base))]
}
