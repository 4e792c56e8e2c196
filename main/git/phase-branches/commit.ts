// Commits the work of a phase's tasks on its branch and pushes it, never by force.

import type { Env } from '../../core/platform'
import { mustBeIdle } from '../checkout/must-be-idle'
import { ownMerge } from '../checkout/own-merge'
import { lockedGit } from '../checkout/queue'
import { goTo } from '../checkout/switch-to'
import { aheadBehind } from '../commands/ahead-behind'
import { commitStats } from '../commands/commit-stats'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { hasRemote } from '../commands/has-remote'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { record } from '../run-log'
import { commitTree, type TreeOptions } from '../stage-branches/commit-tree'
import { oneLine } from '../stage-branches/names'
import { scopeOf } from '../stage-branches/paths'
import { pushBranch } from '../stage-branches/push-branch'
import { takeBack } from '../stage-branches/take-back'
import { concludeMerge } from './base-merge'
import { phaseBranchOf, phaseMessage } from './names'
import type { PhaseCommit, PhaseCommitMessage, PhaseTarget } from './records'

interface PhaseCommitOptions extends Pick<TreeOptions, 'paths' | 'agreed'> {
  /** Files to take out of the phase again, in place of committing any. In the folder they stay, as the user's own. */
  takesBack?: readonly string[]
}

/**
 * Commits and pushes what agents have changed, or only what is below `paths`. `agreed` are files of the user that go along.
 * `commit` is null in the answer when nothing had changed.
 */
export const commitPhase = (
  target: PhaseTarget,
  wording: PhaseCommitMessage,
  { env, ...options }: { env?: Env } & PhaseCommitOptions = {},
): Promise<PhaseCommit> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await phaseBranchOf(handle, target)
      if (!(await hasRef(handle, localRef(branch)))) {
        throw new GitError(`${branch} doesn’t exist in ${handle.display} anymore.`)
      }
      await goTo(handle, branch)
      const sha = await commitWork(handle, target, phaseMessage(target, wording), options)
      if (!sha && (await countUnpushed(handle, branch)) === 0) return { commit: null, pushError: null }

      const error = await pushBranch(handle, target, branch)
      const subject = oneLine(wording.subject)
      if (!sha) {
        // An earlier commit was still to be pushed.
        await record(wording.run?.id, { action: 'push', branch, error })
        return { commit: null, pushError: error }
      }
      const pushed = (await hasRemote(handle)) ? !error : null
      await record(wording.run?.id, {
        action: 'commit',
        branch,
        sha,
        subject,
        pushed: pushed === true,
        error,
      })
      return { commit: { sha, subject, ...(await commitStats(handle, sha)), pushed }, pushError: error }
    },
    { env, by: target },
  )

/** Gives the new commit, which concludes a merge that is under way. Null: nothing had changed. */
async function commitWork(
  handle: CheckoutHandle,
  target: PhaseTarget,
  text: string,
  { takesBack, ...tree }: PhaseCommitOptions,
): Promise<string | null> {
  const merge = await ownMerge(handle)
  if (merge) return concludeMerge(handle, merge, text)
  await mustBeIdle(handle)
  if (takesBack) return takeBack(handle, text, takesBack, target.project.facts.branch)
  return commitTree(handle, text, { ...(await scopeOf(handle, target)), ...tree })
}

/** How many commits still have to be pushed. Null: all, since the remote doesn't have the branch. */
async function countUnpushed(handle: CheckoutHandle, branch: string): Promise<number | null> {
  if (!(await hasRemote(handle))) return 0
  return (await aheadBehind(handle, localRef(branch), remoteRef(branch)))?.ahead ?? null
}

/** Pushes commits that the remote lacks. Null on success, and when there are none; else why it was refused. */
export const pushPhase = (target: PhaseTarget, { env }: { env?: Env } = {}): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await phaseBranchOf(handle, target)
      const hasUnpushed =
        (await hasRef(handle, localRef(branch))) && (await countUnpushed(handle, branch)) !== 0
      return hasUnpushed ? pushBranch(handle, target, branch) : null
    },
    { env },
  )

/**
 * The phase's branch, its last commit, and how many commits still have to be pushed. Null: there is no branch here, or none
 * on the remote.
 */
export const phaseUnpushed = (
  target: PhaseTarget,
): Promise<{ branch: string; head: string | null; unpushed: number | null }> =>
  lockedGit(target.checkout, async handle => {
    const branch = await phaseBranchOf(handle, target)
    const head = await sha(handle, localRef(branch))
    return { branch, head, unpushed: head ? await countUnpushed(handle, branch) : null }
  })
