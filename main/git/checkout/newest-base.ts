// The newest approved state of the base branch, whichever side has it: what is deployed.

import type { Env } from '../../core/platform'
import type { Checkout } from '../checkout-types'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import type { GitProject } from '../stage-branches/records'
import { resolveBase, syncBase } from './base-branch'
import { mustBeIdle } from './must-be-idle'
import { approvedTipWithout, unapprovedCommits } from './not-approved'
import { publicationOf, pushBase } from './publish-base'
import { lockedGit } from './queue'
import { inSpareWorkTree } from './spare-work-tree'

/** The commit that the base branch ends with there. */
export function newestOfBase(checkout: Checkout, project: GitProject, env?: Env): Promise<string> {
  const find = async (handle: CheckoutHandle) => {
    const base = await resolveBase(handle, project.facts.branch)
    const { local, remote } = await tipsOf(handle, base)
    const only = remote ?? local
    if (!only) throw new GitError(`Couldn’t find ${base} in ${checkout.display}.`)
    if (!local || !remote || local === remote) return only
    const { isThere, waitsOn } = await publicationOf(handle, base)
    // A squash has made one commit of those here, which nobody else has then.
    if (isThere) return remote
    const own = await unapprovedCommits(handle, base, project)
    const approved = own.length ? await approvedTipWithout(handle, own, base) : local
    if (!approved || (await isAncestor(handle, approved, remote))) return remote
    if (await isAncestor(handle, remote, approved)) return approved
    if (!waitsOn) return remote
    // Others have gone on without what waits in a pull request: neither side has all that was approved.
    const join = async (place: CheckoutHandle) => {
      await mustBeIdle(place)
      await syncBase(place, base)
      await pushBase(place, base, project)
    }
    const isAway = handle.dir === checkout.path && (await currentBranch(handle)) !== base
    await (isAway ? inSpareWorkTree(handle, join) : join(handle))
    return (await tipsOf(handle, base)).local ?? remote
  }
  return lockedGit(checkout, find, { env })
}
