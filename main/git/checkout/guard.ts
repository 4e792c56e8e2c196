// Protects a stage's branch while an agent or a test runs in its folder. Changes to files that the program isn't meant
// to write go into git's stash instead of being deleted: the user may have made them.

import type { Env } from '../../core/platform'
import { secretsGiven } from '../../session'
import { currentBranch } from '../commands/current-branch'
import { differing } from '../commands/differing'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { keepCommits } from '../commands/keep-commits'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { restoreLostEntries, stashEntries } from '../commands/stash'
import { committedOnLeaving } from '../stage-branches/leave'
import type { StageTarget } from '../stage-branches/records'
import { discardFolderState, saveFolderState, stashChangedWork, usersFilesSince } from './as-before'
import { keepPrivate } from './keep-private'
import { moveToStash, restore } from './move-to-stash'
import { filesOfTree, saveFolder, treeOfFolder } from './own-index'
import { lockedGit } from './queue'
import { ensureNotStashed } from './stashed-meanwhile'
import type { Suspects } from './unnamed-files'

export interface Guarded<T> {
  result: T
  /**
   * The name of the stash entry with changes outside the allowed files, else of the one with the user's unfinished work
   * as it was before. Null: there is neither.
   */
  stashed: string | null
}

/**
 * The paths that the program may write, a folder standing for all below it. A function is called when the work is over. Null
 * means that it has changed nothing: all changes are the user's.
 */
export type Writes = readonly string[] | (() => readonly string[] | null)

interface GuardOptions {
  env?: Env
  /** Names the stash entry. */
  label: string
  /** Without it, everything may be written. */
  writes?: Writes
  /** For agents. Without it, the program has written everything that has changed meanwhile. */
  suspects?: Suspects
}

/** Runs `work`, and throws when it has left the branch or rewritten its commits. */
export async function guard<T>(
  target: StageTarget,
  branch: string,
  { env, label, writes, suspects: agentsSuspects }: GuardOptions,
  work: () => Promise<T>,
): Promise<Guarded<T>> {
  const inFolder = <R>(job: (handle: CheckoutHandle) => Promise<R>) =>
    lockedGit(target.checkout, job, { env, by: target, inFolder: true })

  // Guarded work may run other guarded work: only the outermost guard saves the user's unfinished work.
  const { isOutermost, entriesBefore, ...stateBefore } = await inFolder(async handle => {
    const head = await headCommit(handle)
    const { tree: files, repositories } = await saveFolder(handle)
    const entries = await stashEntries(handle)
    const isFirst = !!head && (await saveFolderState(handle, files, repositories))
    return { head, files, entriesBefore: entries, isOutermost: isFirst }
  })

  const [outcome] = await Promise.allSettled([work()])
  const allowedPaths = typeof writes === 'function' ? writes() : writes
  const suspectsAnywhere = agentsSuspects ?? (() => () => 'agent' as const)
  const suspects = allowedPaths ? suspectsOutside(allowedPaths, suspectsAnywhere) : suspectsAnywhere

  const cleanUp = inFolder(async handle => {
    await restoreLostEntries(handle, entriesBefore)
    const current = await currentBranch(handle)
    if (current !== branch) {
      const place = current ? `to ${current}` : 'to a commit without a branch'
      throw new GitError(
        `${handle.display} was switched ${place} while the work on ${branch} went on. Try again: it goes back by itself.`,
      )
    }
    await ensureCommitIsKept(handle, branch, stateBefore.head)
    await keepPrivate(handle, stateBefore.head, {
      secrets: Object.values(secretsGiven(env ?? {})),
      usersFiles: await usersFilesSince(handle, suspects),
    })

    if (agentsSuspects) {
      await ensureNotStashed(handle, { entries: entriesBefore, files: stateBefore.files }, agentsSuspects)
    }

    const stashed = allowedPaths
      ? await stashUnexpected(handle, branch, stateBefore, { label, writes: allowedPaths, suspects })
      : null

    if (!isOutermost) return stashed
    // The program has changed nothing, so what is different was changed by the user meanwhile: it is no loss.
    if (allowedPaths === null) await discardFolderState(handle)
    const stashedWork = await stashChangedWork(handle, suspects)
    return stashed ?? stashedWork
  })
  // When cleaning up has failed on its way, the user's unfinished work is still saved, and is looked after here.
  if (isOutermost) {
    await cleanUp.catch(() => inFolder(handle => stashChangedWork(handle, suspects))).catch(() => {})
  }
  // When both fail, the work's own failure says more.
  if (outcome.status === 'rejected') throw outcome.reason
  return { result: outcome.value, stashed: await cleanUp }
}

const isAmong = (allowedPaths: readonly string[]) => (path: string) =>
  allowedPaths.some(allowed => path === allowed || path.startsWith(`${allowed}/`))

/**
 * Where the program has no business, a file that it doesn't name is rather the user's: they work on the code while an
 * agent writes a document.
 */
function suspectsOutside(allowedPaths: readonly string[], suspects: Suspects): Suspects {
  const isAllowed = isAmong(allowedPaths)
  return changed => {
    const suspectOf = suspects(changed)
    return path => {
      const suspect = suspectOf(path)
      return suspect === 'unnamed' && !isAllowed(path) ? 'unsure' : suspect
    }
  }
}

/** Throws when the branch has lost this commit. If the remote's branch has it, it comes back before the next push. */
async function ensureCommitIsKept(handle: CheckoutHandle, branch: string, commit: string): Promise<void> {
  if (!commit) return
  for (const ref of ['HEAD', remoteRef(branch)]) {
    if (await isAncestor(handle, commit, ref)) return
  }
  await keepCommits(handle, commit)
  throw new GitError(
    `The work has rewritten ${branch}. What stood there before is commit ${commit.slice(0, 10)}.`,
  )
}

interface FolderState {
  head: string
  /** Everything in the folder, committed or not, as a tree of the repository. */
  files: string
}

const headCommit = async (handle: CheckoutHandle) => (await sha(handle, 'HEAD')) ?? ''

/**
 * Stashes what the program has changed outside the allowed files. Commits with such changes are undone; the rest of
 * them stays in the folder, and so does what the user may have saved meanwhile.
 */
async function stashUnexpected(
  handle: CheckoutHandle,
  branch: string,
  stateBefore: FolderState,
  { label, writes, suspects }: { label: string; writes: readonly string[]; suspects: Suspects },
): Promise<string | null> {
  const stateNow: FolderState = { head: await headCommit(handle), files: await treeOfFolder(handle) }
  const isAllowed = isAmong(writes)
  const changed = await differing(handle, stateBefore.files, stateNow.files)
  const suspectOf = suspects(changed)
  const filesNow = await filesOfTree(handle, stateNow.files)
  const isPrograms = (path: string) => {
    const suspect = suspectOf(path)
    // Whoever has deleted a file by mistake is glad to have it back.
    return suspect === 'agent' || (suspect !== 'user' && !filesNow.has(path))
  }
  const unexpected = changed.filter(path => !isAllowed(path) && isPrograms(path))
  if (!unexpected.length) return null

  const committed =
    stateNow.head === stateBefore.head ? [] : await differing(handle, stateBefore.head, stateNow.head)
  if (committed.some(path => unexpected.includes(path))) {
    await keepCommits(handle, 'HEAD', localRef(branch))
    await must(handle, ['reset', '--soft', stateBefore.head])
  }
  return moveToStash(handle, label, unexpected, stateBefore.files)
}

/**
 * Stashes what was changed in these files since the last commit. Null: nothing was. With `since`, a commit, changes are
 * undone as well that were committed since then only because another stage needed the folder.
 */
export const stashFiles = (
  target: StageTarget,
  label: string,
  files: readonly string[],
  { env, since }: { env?: Env; since?: string | null } = {},
): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const folder = await treeOfFolder(handle)
      const changed = (await differing(handle, 'HEAD', folder)).filter(path => files.includes(path))
      const entry = changed.length ? await moveToStash(handle, label, changed, 'HEAD') : null
      const committed = since ? await committedOnLeaving(handle, since, files) : []
      if (since && committed.length) await restore(handle, committed, { now: 'HEAD', before: since })
      return entry
    },
    { env, by: target, inFolder: true },
  )
