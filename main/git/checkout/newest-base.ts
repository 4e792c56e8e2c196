import type { Env } from '../../core/platform'
import type { Checkout } from '../checkout-types'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { remoteRef, waitingRef } from '../commands/refs'
import { sha } from '../commands/sha'
import type { GitProject } from '../stage-branches/records'
import { approvedTip, levelBase } from './approved-base'
import { resolveBase } from './base-branch'
import { publicationOf, pushBase } from './publish-base'
import { lockedGit } from './queue'

/** The last commit of the approved base branch. That is what gets deployed. */
export function newestOfBase(checkout: Checkout, project: GitProject, env?: Env): Promise<string> {
  const find = async (handle: CheckoutHandle) => {
    const base = await resolveBase(handle, project.facts.branch)
    const waiting = await sha(handle, waitingRef(base))
    await levelBase(handle, base)
    // A pull request that this waits in gets what others have pushed, too: deployments may take it from there.
    const joined = await sha(handle, waitingRef(base))
    if (joined && joined !== waiting) await pushBase(handle, base)
    // The remote may have the same content, as when a pull request has squashed what waited.
    const { isThere } = await publicationOf(handle, base)
    const tip = isThere ? await sha(handle, remoteRef(base)) : await approvedTip(handle, base)
    if (!tip) throw new GitError(`Couldn’t find ${base} in ${checkout.display}.`)
    return tip
  }
  return lockedGit(checkout, find, { env })
}
