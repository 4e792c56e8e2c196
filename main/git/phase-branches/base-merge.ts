// Begins merges that an agent finishes: of the base branch, or of what others have pushed, into the branch of a phase
// or stage. The conflicts stay in the files until a commit concludes the merge, or until it is given up.

import type { Env } from '../../core/platform'
import { approvedTip, levelBase } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { ensureChangesAreSafe, ensureMergeIsSafe } from '../checkout/before-merge'
import { mustBeIdle } from '../checkout/must-be-idle'
import { filesInFolder } from '../checkout/own-index'
import {
  beginOwnMerge,
  endOwnMerge,
  ensureResolved,
  filesWithMarkers,
  type OwnMerge,
  ownMerge,
  stashOwnWork,
} from '../checkout/own-merge'
import { lockedGit } from '../checkout/queue'
import { goTo } from '../checkout/switch-to'
import { noteWritten, uncommittedChanges } from '../checkout/written'
import { ensureNoRepositories } from '../commands/add'
import { commit } from '../commands/commit'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { ApartError, GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { stageFiles } from '../commands/stage-files'
import { unmergedPaths } from '../commands/unmerged-paths'
import { unstage } from '../commands/unstage'
import { why } from '../commands/why'
import { mergeRemoteBranch } from '../stage-branches/join-remote'
import { joinParagraphs, oneLine, trailers } from '../stage-branches/names'
import type { CommitMessage, StageTarget } from '../stage-branches/records'
import { branchOfWork } from './names'
import type { PhaseTarget } from './records'

interface StartedMerge {
  /** The name of what is merged in: "main", or "origin/…" for the branch's own version on the remote. */
  base: string
  conflicts: string[]
}

/**
 * Begins the next merge that the branch needs: first of what others have pushed to it, if that conflicts, then of the base
 * branch, unless `withBase` is false. Null: there is nothing to merge.
 */
export const startBaseMerge = (
  target: StageTarget | PhaseTarget,
  { env, withBase = true }: { env?: Env; withBase?: boolean } = {},
): Promise<StartedMerge | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await branchOfWork(handle, target)
      await goTo(handle, branch)
      await fetch(handle)
      const base = await resolveBase(handle, target.project.facts.branch)

      // One may be under way already.
      if (await ownMerge(handle)) return { base, conflicts: await unmergedPaths(handle) }
      await mustBeIdle(handle)
      try {
        await mergeRemoteBranch(handle, target, branch)
      } catch (error) {
        if (!(error instanceof ApartError)) throw error
        return beginMerge(handle, branch, remoteRef(branch), `origin/${branch}`)
      }

      if (!withBase) return null
      await levelBase(handle, base)
      const theirs = (await approvedTip(handle, base)) ?? localRef(base)
      const hasBase = await isAncestor(handle, theirs, 'HEAD')
      return hasBase ? null : beginMerge(handle, branch, theirs, base)
    },
    { env, by: target, inFolder: true },
  )

/** Merges the commit `theirs` without concluding that. `from` is its name in messages. */
async function beginMerge(
  handle: CheckoutHandle,
  branch: string,
  theirs: string,
  from: string,
): Promise<StartedMerge> {
  await ensureMergeIsSafe(handle, theirs)
  await ensureChangesAreSafe(handle, theirs)
  const begunMerge = await beginOwnMerge(handle, (await sha(handle, theirs)) ?? '')
  const args = [...(await identity(handle)), 'merge', '--no-ff', '--no-commit', theirs]
  const merged = await git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })
  const conflicts = await unmergedPaths(handle)
  if (merged.code !== 0 && !conflicts.length) {
    await git(handle, ['merge', '--abort'])
    await endOwnMerge(handle)
    throw new GitError(`Couldn’t merge ${from} into ${branch}: ${why(merged)}`)
  }
  // Until these files are resolved, the merge can't be concluded.
  begunMerge.conflicts = conflicts
  // Nothing was staged before.
  begunMerge.files = await listFiles(handle, STAGED)
  // Else the files with conflicts would count as the user's, and be kept for them when an agent resolves these.
  noteWritten(handle, begunMerge.files, await filesInFolder(handle))
  return { base: from, conflicts }
}

/**
 * Moves what agents have begun into the user's git stash, and gives up the merge that is under way. What the user has changed
 * themselves stays. Gives the name of the stash entry. Null: there was no unfinished work.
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
      const entry = await stashOwnWork(handle, label, merge)
      await endOwnMerge(handle)
      return entry
    },
    { env, by: target, inFolder: true },
  )

/** Concludes the merge on a stage's branch with a commit, which is pushed with the next one. */
export const concludeStageMerge = (
  target: StageTarget,
  { subject, body, run }: CommitMessage,
  { env }: { env?: Env } = {},
): Promise<string> =>
  lockedGit(
    target.checkout,
    async handle => {
      const merge = await ownMerge(handle)
      if (!merge) throw new GitError('The merge isn’t under way anymore.')
      const { project, stage } = target
      const text = joinParagraphs(oneLine(subject), body, trailers(project, stage, run?.number))
      return concludeMerge(handle, merge, text)
    },
    { env, by: target, inFolder: true },
  )

/** Commits the merge with what agents have changed beside it, and ends it. Gives the new commit. */
export async function concludeMerge(handle: CheckoutHandle, merge: OwnMerge, text: string): Promise<string> {
  await ensureResolved(handle, merge)
  const { own, repositories } = await uncommittedChanges(handle)
  ensureNoRepositories(repositories)
  const files = new Set([...own, ...merge.files])

  // An agent may have staged everything, the user's files among them.
  const others = (await listFiles(handle, STAGED)).filter(path => !files.has(path))
  await unstage(handle, others)
  // Only where the folder differs: a sparse checkout has merged files that aren't in the folder.
  const changed = await listFiles(handle, ['diff', '--name-only', '--no-renames', '-z'])
  const added = await listFiles(handle, ['ls-files', '--others', '--exclude-standard', '-z'])
  await stageFiles(
    handle,
    [...new Set([...changed, ...added])].filter(path => files.has(path)),
  )
  const mergeCommit = await commit(handle, text)
  await endOwnMerge(handle)
  return mergeCommit
}

/** Files with conflicts are listed, too. */
const STAGED = ['diff', '--cached', '--name-only', '--no-renames', '-z']

const listFiles = async (handle: CheckoutHandle, args: string[]): Promise<string[]> =>
  (await must(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })).split('\0').filter(Boolean)

/** Those of these files that still have conflict markers. */
export const unresolvedConflicts = ({ checkout }: StageTarget, paths: string[]): Promise<string[]> =>
  filesWithMarkers(checkout.path, paths)
