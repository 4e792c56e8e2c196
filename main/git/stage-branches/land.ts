// Copies a fix from a stage's branch onto the base branch, for a deployment that is built from there.

import type { OwnCommit } from '../../../common/repositories'
import type { Env } from '../../core/platform'
import { resolveBase, syncBase } from '../checkout/base-branch'
import { cherryPickHere } from '../checkout/merge-here'
import { mustBeIdle } from '../checkout/must-be-idle'
import { approvedTipWithout, unapprovedCommits } from '../checkout/not-approved'
import { publicationOf, pushBase, pushUpTo } from '../checkout/publish-base'
import { inSpareWorkTree, isSpareWorkTree } from '../checkout/spare-work-tree'
import { goTo } from '../checkout/switch-to'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { isAncestor } from '../commands/is-ancestor'
import { type RefusedPush, tryPush } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import { record } from '../run-log'
import { note } from './notes'
import type { GitProject, RunRef, StageTarget } from './records'
import { stageJob } from './stage-job'

interface LandOptions {
  env?: Env
  run?: RunRef | null
  /**
   * Called with a sentence when the fix waits in a pull request, since the remote's base branch takes changes only
   * through those.
   */
  onWaiting?: (where: string) => void
}

/**
 * Copies the commit onto the base branch and pushes that. Gives the base branch's commit that has the fix. The folder
 * doesn't change, unless it has the base branch checked out.
 */
export function landCommitOnBase(
  target: StageTarget,
  commit: string,
  { env, run, onWaiting }: LandOptions = {},
): Promise<string> {
  const work = async (handle: CheckoutHandle) => {
    const fix = /^[0-9a-f]+$/.test(commit) ? await sha(handle, commit) : null
    if (!fix) throw new GitError(`The fix isn’t in ${handle.display} anymore.`)
    await fetch(handle)
    const base = await resolveBase(handle, target.project.facts.branch)
    note(target, { busy: `Landing the fix on ${base}…` })
    // While another stage has the folder to itself, this runs in a spare work tree already.
    const isInFolder = handle.dir === target.checkout.path
    const { project } = target
    const land = (place: CheckoutHandle) => landIn(place, fix, base, { project, run, onWaiting })
    const landed =
      isInFolder && (await currentBranch(handle)) !== base
        ? await inSpareWorkTree(handle, land)
        : await land(handle)
    note(target, { busy: null, error: null })
    return landed
  }
  return stageJob(target, work, { env })
}

/** Lands the fix where the handle stands. */
async function landIn(
  handle: CheckoutHandle,
  fix: string,
  base: string,
  { project, run, onWaiting }: LandOptions & Pick<StageTarget, 'project'>,
): Promise<string> {
  await mustBeIdle(handle)
  const unapproved = await unapprovedCommits(handle, base, project)
  if (unapproved.length && (await hasRef(handle, remoteRef(base)))) {
    const tip = await landWithoutUnapproved(handle, unapproved, fix, base, project)
    await record(run?.id, { action: 'push', branch: base })
    await record(run?.id, { action: 'land', branch: base, sha: tip, from: fix })
    // The fix has landed. If the user's own commits conflict with it here, they merge that themselves.
    await syncBase(handle, base).catch(() => {})
    return tip
  }

  const headOfBase = async () => (await sha(handle, localRef(base))) ?? fix
  await syncBase(handle, base)
  let isCopied = false
  if (!(await isAncestor(handle, fix, localRef(base)))) {
    await goTo(handle, base)
    isCopied = await copyToBase(handle, fix, base)
  }

  // Pushed in any case: an earlier attempt may have copied the fix without being able to push it.
  const pushed = await pushBase(handle, base, project)
  if (pushed) await record(run?.id, { action: 'push', branch: pushed })
  if ((await publicationOf(handle, base)).waitsOn) {
    onWaiting?.(`${base} is protected on GitHub: it waits in a pull request until somebody merges that.`)
  }
  if (isCopied) {
    await record(run?.id, { action: 'land', branch: base, sha: await headOfBase(), from: fix })
  }
  return headOfBase()
}

/**
 * Lands the fix on the remote's base branch without commits of people there that aren't approved yet, so that a release
 * needn't wait for them.
 */
async function landWithoutUnapproved(
  handle: CheckoutHandle,
  unapproved: readonly OwnCommit[],
  fix: string,
  base: string,
  project: GitProject,
): Promise<string> {
  const approved = await approvedTipWithout(handle, unapproved, base)
  const throwIfRefused = async (refused: RefusedPush | null) => {
    // Throws a better reason: what the pull request has to wait for.
    if (refused?.isProtected) await pushBase(handle, base, project)
    if (refused) throw new GitError(`Couldn’t push ${base}: ${refused.reason}`)
  }

  // All that was approved before is deployed with the fix.
  if (approved && !(await isAncestor(handle, approved, remoteRef(base)))) {
    await throwIfRefused(await pushUpTo(handle, base, approved))
  }

  const land = async (place: CheckoutHandle) => {
    await must(place, ['switch', '--quiet', '--detach', remoteRef(base)])
    if (!(await isAncestor(place, fix, 'HEAD'))) await copyToBase(place, fix, base)
    const tip = (await sha(place, 'HEAD')) ?? fix
    await throwIfRefused(await tryPush(place, base, { tip }))
    return tip
  }
  return isSpareWorkTree(handle) ? land(handle) : inSpareWorkTree(handle, land)
}

/**
 * Copies the fix onto the current branch. False: the branch has the change already. When it throws, the branch is as
 * before.
 */
async function copyToBase(handle: CheckoutHandle, fix: string, base: string): Promise<boolean> {
  const result = await cherryPickHere(handle, fix, {
    doing: 'copying the fix',
    done: `Copied the fix onto ${base}`,
  })
  if (result.code === 0) return true
  const { conflicts } = result
  if (conflicts.length) {
    const isConflict = true
    throw new GitError(`The fix conflicts with ${base} in ${someOf(conflicts)}.`, isConflict)
  }
  if (/now empty|nothing to commit/i.test(result.stderr + result.stdout)) return false
  throw new GitError(`Couldn’t land the fix on ${base}: ${why(result)}`)
}
