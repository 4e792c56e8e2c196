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
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { isAncestor } from '../commands/is-ancestor'
import { type RefusedPush, tryPush } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { whyFailed } from '../commands/why'
import { logGitAction } from '../run-log'
import { note } from './notes'
import type { GitProject, RunRef, StageTarget } from './records'
import { stageJob } from './stage-job'

interface LandOptions {
  env?: Env
  run?: RunRef | null
  /** Told where the fix waits for others when the remote's base branch changes by pull requests alone. */
  onWaiting?: (where: string) => void
}

/** Gives the commit of the base branch that holds the fix. The folder stays as it is, unless it has the base branch. */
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
    const isFolder = handle.dir === target.checkout.path
    const { project } = target
    const land = (place: CheckoutHandle) => landIn(place, fix, base, { project, run, onWaiting })
    const landed =
      isFolder && (await currentBranch(handle)) !== base
        ? await inSpareWorkTree(handle, land)
        : await land(handle)
    note(target, { busy: null, error: null })
    return landed
  }
  return stageJob(target, work, { env })
}

async function landIn(
  handle: CheckoutHandle,
  fix: string,
  base: string,
  { project, run, onWaiting }: LandOptions & Pick<StageTarget, 'project'>,
): Promise<string> {
  await mustBeIdle(handle)
  const own = await unapprovedCommits(handle, base, project)
  if (own.length && (await hasRef(handle, remoteRef(base)))) {
    const tip = await landWithoutUnapproved(handle, own, fix, base, project)
    await logGitAction(run?.id, { action: 'push', branch: base })
    await logGitAction(run?.id, { action: 'land', branch: base, sha: tip, from: fix })
    // What doesn't go together with theirs is theirs to merge: the fix has landed.
    await syncBase(handle, base).catch(() => {})
    return tip
  }
  const headOfBase = async () => (await sha(handle, localRef(base))) ?? fix
  await syncBase(handle, base)
  let copied = false
  if (!(await isAncestor(handle, fix, localRef(base)))) {
    await goTo(handle, base)
    copied = await copyToBase(handle, fix, base)
  }
  // Also what an earlier attempt has copied and couldn't push.
  const pushed = await pushBase(handle, base, project)
  if (pushed) await logGitAction(run?.id, { action: 'push', branch: pushed })
  if ((await publicationOf(handle, base)).waitsOn) {
    onWaiting?.(`${base} is protected on GitHub: it waits in a pull request until somebody merges that.`)
  }
  if (copied) {
    await logGitAction(run?.id, { action: 'land', branch: base, sha: await headOfBase(), from: fix })
  }
  return headOfBase()
}

/** Past what somebody has committed on the base branch themselves: a release needn't wait until that may be published. */
async function landWithoutUnapproved(
  handle: CheckoutHandle,
  own: readonly OwnCommit[],
  fix: string,
  base: string,
  project: GitProject,
): Promise<string> {
  const approved = await approvedTipWithout(handle, own, base)
  const mustBePushed = async (refused: RefusedPush | null) => {
    // Tells what the way by a pull request has to wait for.
    if (refused?.isProtected) await pushBase(handle, base, project)
    if (refused) throw new GitError(`Couldn’t push ${base}: ${refused.reason}`)
  }
  // Whoever deploys the fix deploys all that was approved.
  if (approved && !(await isAncestor(handle, approved, remoteRef(base)))) {
    await mustBePushed(await pushUpTo(handle, base, approved))
  }
  const land = async (place: CheckoutHandle) => {
    await gitOrThrow(place, ['switch', '--quiet', '--detach', remoteRef(base)])
    if (!(await isAncestor(place, fix, 'HEAD'))) await copyToBase(place, fix, base)
    const tip = (await sha(place, 'HEAD')) ?? fix
    await mustBePushed(await tryPush(place, base, { tip }))
    return tip
  }
  return isSpareWorkTree(handle) ? land(handle) : inSpareWorkTree(handle, land)
}

/** Onto the base branch, which is checked out, and stays as it is when this throws. False: it has the change already. */
async function copyToBase(handle: CheckoutHandle, fix: string, base: string): Promise<boolean> {
  const copied = await cherryPickHere(handle, fix, {
    doing: 'copying the fix',
    done: `Copied the fix onto ${base}`,
  })
  if (copied.code === 0) return true
  const { conflicts } = copied
  if (conflicts.length) throw new GitError(`The fix conflicts with ${base} in ${someOf(conflicts)}.`, true)
  if (/now empty|nothing to commit/i.test(copied.stderr + copied.stdout)) return false
  throw new GitError(`Couldn’t land the fix on ${base}: ${whyFailed(copied)}`)
}
