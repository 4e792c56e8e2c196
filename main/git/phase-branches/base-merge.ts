// Merges the base branch into a phase's branch for an agent to finish: the conflicts stay in the files until the
// phase's next commit concludes the merge, or until it is given up.

import type { Env } from '../../core/platform'
import { resolveBase } from '../checkout/base-branch'
import { beforeMerge } from '../checkout/before-merge'
import { mustBeIdle } from '../checkout/must-be-idle'
import { beginOwnMerge, endOwnMerge, ownMerge, withMarkers } from '../checkout/own-merge'
import { lockedGit } from '../checkout/queue'
import { goTo } from '../checkout/switch-to'
import { dirty } from '../commands/dirty'
import { fetch } from '../commands/fetch'
import { git, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { sha } from '../commands/sha'
import { stash } from '../commands/stash'
import { unmergedPaths } from '../commands/unmerged-paths'
import { why } from '../commands/why'
import { joinRemote } from '../stage-branches/join-remote'
import type { StageTarget } from '../stage-branches/records'
import { newestRef } from './conflicts'
import { phaseBranchOf } from './names'
import type { PhaseTarget } from './records'

/** Gives the files with conflicts; null when the phase has everything of the base branch already. */
export const startBaseMerge = (
  target: PhaseTarget,
  { env }: { env?: Env } = {},
): Promise<{ base: string; conflicts: string[] } | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await phaseBranchOf(handle, target)
      await goTo(handle, branch)
      await fetch(handle)
      const base = await resolveBase(handle, target.project.facts.branch)
      if (await ownMerge(handle)) return { base, conflicts: await unmergedPaths(handle) }
      await mustBeIdle(handle)
      await joinRemote(handle, target, branch)
      const theirs = await newestRef(handle, base)
      if (await isAncestor(handle, theirs, 'HEAD')) return null
      await beforeMerge(handle, theirs)
      const merge = await beginOwnMerge(handle, (await sha(handle, theirs)) ?? '')
      const args = [...(await identity(handle)), 'merge', '--no-ff', '--no-commit', theirs]
      const merged = await git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })
      const conflicts = await unmergedPaths(handle)
      if (merged.code !== 0 && !conflicts.length) {
        await git(handle, ['merge', '--abort'])
        await endOwnMerge(handle)
        throw new GitError(`Couldn’t merge ${base} into ${branch}: ${why(merged)}`)
      }
      merge.conflicts = conflicts
      return { base, conflicts }
    },
    { env, by: target, inFolder: true },
  )

/**
 * Moves unfinished work into the user's git stash, and gives up the merge that it was to finish. Gives the name of the
 * entry; null when there was nothing to keep.
 */
export const stashPhaseWork = (
  target: StageTarget | PhaseTarget,
  label: string,
  { env }: { env?: Env } = {},
): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const merge = await ownMerge(handle)
      if (!merge) await mustBeIdle(handle)
      const entry = merge || (await dirty(handle)) ? await stash(handle, label) : null
      await endOwnMerge(handle)
      return entry && `plovin: ${label}`
    },
    { env, by: target, inFolder: true },
  )

/** Which of these files still have conflict markers. */
export const unresolvedConflicts = ({ checkout }: PhaseTarget, paths: string[]): Promise<string[]> =>
  withMarkers(checkout.path, paths)
