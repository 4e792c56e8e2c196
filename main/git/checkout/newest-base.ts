// Finds the newest approved state of the base branch, here or on the remote. That is what gets deployed.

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

/** The last commit of that state. */
export function newestOfBase(checkout: Checkout, project: GitProject, env?: Env): Promise<string> {
  const find = async (handle: CheckoutHandle) => {
    const base = await resolveBase(handle, project.facts.branch)
    const { local, remote } = await tipsOf(handle, base)
    const either = remote ?? local
    if (!either) throw new GitError(`Couldn’t find ${base} in ${checkout.display}.`)
    if (!local || !remote || local === remote) return either

    const { isThere, waitsOn } = await publicationOf(handle, base)
    // The remote has the same content, as when a squash has made one commit of those here.
    if (isThere) return remote

    const unapproved = await unapprovedCommits(handle, base, project)
    const approved = unapproved.length ? await approvedTipWithout(handle, unapproved, base) : local
    if (!approved || (await isAncestor(handle, approved, remote))) return remote
    if (await isAncestor(handle, remote, approved)) return approved
    if (!waitsOn) return remote

    // The remote has newer work, but not yet what waits in a pull request. Only both merged are all that was approved.
    const join = async (place: CheckoutHandle) => {
      await mustBeIdle(place)
      await syncBase(place, base)
      await pushBase(place, base, project)
    }
    const isOnOtherBranch = handle.dir === checkout.path && (await currentBranch(handle)) !== base
    await (isOnOtherBranch ? inSpareWorkTree(handle, join) : join(handle))
    return (await tipsOf(handle, base)).local ?? remote
  }
  return lockedGit(checkout, find, { env })
}
