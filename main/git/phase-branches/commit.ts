// Commits the work of a phase's tasks on its branch and publishes it. A refused push is told, and never forced.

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
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { logGitAction } from '../run-log'
import { commitTree } from '../stage-branches/commit-tree'
import { oneLine } from '../stage-branches/names'
import { scopeOf } from '../stage-branches/paths'
import { pushBranch } from '../stage-branches/push-branch'
import { concludeMerge } from './base-merge'
import { phaseBranchOf, phaseMessage } from './names'
import type { PhaseCommit, PhaseCommitMessage, PhaseTarget } from './records'

export const commitPhase = (
  target: PhaseTarget,
  wording: PhaseCommitMessage,
  { env, paths }: { env?: Env; paths?: string[] } = {},
): Promise<PhaseCommit> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await phaseBranchOf(handle, target)
      if (!(await hasRef(handle, localRef(branch)))) {
        throw new GitError(`${branch} doesn’t exist in ${handle.display} anymore.`)
      }
      await goTo(handle, branch)
      const text = phaseMessage(target, wording)
      const merge = await ownMerge(handle)
      if (!merge) await mustBeIdle(handle)
      const made = merge
        ? await concludeMerge(handle, merge, text)
        : await commitTree(handle, text, { ...(await scopeOf(handle, target)), ...(paths && { paths }) })
      if (!made && (await countUnpushed(handle, branch)) === 0) return { commit: null, pushError: null }

      const error = await pushBranch(handle, target, branch)
      const subject = oneLine(wording.subject)
      const pushed = !error
      await logGitAction(
        wording.run?.id,
        made
          ? { action: 'commit', branch, sha: made, subject, pushed, error }
          : { action: 'push', branch, error },
      )
      if (!made) return { commit: null, pushError: error }
      return {
        commit: { sha: made, subject, ...(await commitStats(handle, made)), pushed },
        pushError: error,
      }
    },
    { env, by: target },
  )

/** Null when the remote doesn't have the branch. */
const countUnpushed = async (handle: CheckoutHandle, branch: string): Promise<number | null> =>
  (await aheadBehind(handle, localRef(branch), remoteRef(branch)))?.ahead ?? null

/** Null on success, and when there is nothing to push; else the reason. */
export const pushPhase = (target: PhaseTarget, { env }: { env?: Env } = {}): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await phaseBranchOf(handle, target)
      const waits = (await hasRef(handle, localRef(branch))) && (await countUnpushed(handle, branch)) !== 0
      return waits ? pushBranch(handle, target, branch) : null
    },
    { env },
  )

export const phaseUnpushed = (
  target: PhaseTarget,
): Promise<{ branch: string; head: string | null; unpushed: number | null }> =>
  lockedGit(target.checkout, async handle => {
    const branch = await phaseBranchOf(handle, target)
    const head = await sha(handle, localRef(branch))
    return { branch, head, unpushed: head ? await countUnpushed(handle, branch) : null }
  })
