import { fastForward, resolveBase } from '../checkout/base-branch'
import { mergeHere } from '../checkout/merge-here'
import { goTo } from '../checkout/switch-to'
import { aheadBehind } from '../commands/ahead-behind'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { ApartError, GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { localRef, remoteRef } from '../commands/refs'
import { someOf } from '../commands/some-of'
import { whyFailed } from '../commands/why'
import type { PhaseTarget } from '../phase-branches/records'
import { isSettled, remoteLandingOf } from './landed'
import { conflictRef } from './names'
import type { StageTarget } from './records'

/**
 * Brings what others have pushed to a branch into it, as last fetched, so that nothing has to be pushed by force. False
 * when there was nothing. Throws when the two don't go together; the branch is as before then. Of the files in `made` the
 * branch's own version stays: they are written from what everybody knows.
 */
export async function mergeRemoteBranch(
  handle: CheckoutHandle,
  target: StageTarget | PhaseTarget,
  branch: string,
  generatedPaths: readonly string[] = [],
): Promise<boolean> {
  const ours = localRef(branch)
  const theirs = remoteRef(branch)
  const apart = await aheadBehind(handle, ours, theirs)
  if (!apart?.behind) return false
  if (!apart.ahead) {
    await fastForward(handle, branch)
    return true
  }
  // A phase follows on those before it from its start, so that all this is new.
  if (!('phase' in target)) {
    // Made anew from the base branch since then, or rebased onto it for a conflict, this one has all that became of theirs.
    if (
      (await remoteLandingOf(handle, target, theirs, branch)) ||
      (await isAncestor(handle, theirs, conflictRef(target, branch)))
    ) {
      await absorbRemoteHistory(handle, branch)
      return true
    }
    const base = await resolveBase(handle, target.project.facts.branch)
    if (await isSettled(handle, target, { local: ours, remote: theirs }, base)) return false
  }
  await goTo(handle, branch)
  const merge = (...options: string[]) =>
    mergeHere(handle, theirs, `origin/${branch}`, [subjectOf(branch)], options)
  let merged = await merge()
  if (merged.conflicts.length && merged.conflicts.every(path => generatedPaths.includes(path))) {
    merged = await merge('--strategy-option=ours')
  }
  if (merged.code === 0) return true
  const { conflicts } = merged
  if (!conflicts.length) {
    throw new GitError(`Couldn’t merge what others have pushed to ${branch}: ${whyFailed(merged)}`)
  }
  throw new ApartError(
    `What others have pushed to ${branch} conflicts with the work here in ${someOf(conflicts)}.`,
    `Merge origin/${branch} into it in ${handle.display}, then retry.`,
  )
}

const subjectOf = (branch: string) => `Merge remote-tracking branch 'origin/${branch}'`

/** What an earlier round left on the remote becomes history, with nothing of its content. */
export async function absorbRemoteHistory(handle: CheckoutHandle, branch: string): Promise<void> {
  const message = subjectOf(branch)
  const ours = localRef(branch)
  const theirs = remoteRef(branch)
  const parents = ['-p', ours, '-p', theirs]
  const args = [...(await identity(handle)), 'commit-tree', `${ours}^{tree}`, ...parents, '-m', message]
  const commit = (await gitOrThrow(handle, args)).trim()
  await gitOrThrow(handle, ['update-ref', '-m', message, ours, commit, `${ours}^0`])
}
