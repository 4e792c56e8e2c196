// Looks after a stage's branch while others' programs, an agent or a test, run in its folder. What they change where they
// have no business goes into git's stash: it may as well be the user who changed it.

import type { Env } from '../../core/platform'
import { secretsGiven } from '../../session'
import { currentBranch } from '../commands/current-branch'
import { differing } from '../commands/differing'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { keepCommits } from '../commands/keep-commits'
import { remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { restoreLostEntries, stashEntries } from '../commands/stash'
import { committedOnLeaving } from '../stage-branches/leave'
import type { StageTarget } from '../stage-branches/records'
import { discardFolderState, saveFolderState, stashChangedWork } from './as-before'
import { keepKeysOut } from './keep-keys-out'
import { moveToStash, restore } from './move-to-stash'
import { treeOfFolder } from './own-index'
import { lockedGit } from './queue'

export interface Guarded<T> {
  result: T
  /** The name of the stash entry that holds what was changed elsewhere, or else the user's unfinished work as it was before. */
  stashed: string | null
}

/** A function is asked once the work is over; null: everything. */
export type Writes = readonly string[] | (() => readonly string[] | null)

interface GuardOptions {
  env?: Env
  label: string
  writes?: Writes
}

export async function guard<T>(
  target: StageTarget,
  branch: string,
  { env, label, writes }: GuardOptions,
  work: () => Promise<T>,
): Promise<Guarded<T>> {
  const inFolder = <R>(job: (handle: CheckoutHandle) => Promise<R>) =>
    lockedGit(target.checkout, job, { env, by: target, inFolder: true })
  const { isOutermost, ...before } = await inFolder(async handle => {
    const head = await headCommit(handle)
    const files = await treeOfFolder(handle)
    const stashed = await stashEntries(handle)
    return { head, files, stashed, isOutermost: !!head && (await saveFolderState(handle, files)) }
  })
  const [done] = await Promise.allSettled([work()])
  const cleanUp = inFolder(async handle => {
    await restoreLostEntries(handle, before.stashed)
    const now = await currentBranch(handle)
    if (now !== branch) {
      throw new GitError(`The work was to stay on ${branch}, and ended on ${now ?? 'no branch at all'}.`)
    }
    await ensureCommitIsKept(handle, branch, before.head)
    await keepKeysOut(handle, before.head, Object.values(secretsGiven(env ?? {})))
    const allowedPaths = typeof writes === 'function' ? writes() : writes
    const stashed = allowedPaths
      ? await stashUnexpected(handle, branch, before, { label, writes: allowedPaths })
      : null
    if (!isOutermost) return stashed
    if (allowedPaths === null) await discardFolderState(handle)
    const kept = await stashChangedWork(handle)
    return stashed ?? kept
  })
  if (isOutermost) await cleanUp.catch(() => inFolder(stashChangedWork)).catch(() => {})
  // Why the work failed says more than what it left.
  if (done.status === 'rejected') throw done.reason
  return { result: done.value, stashed: await cleanUp }
}

/** What is on the remote comes back with the next push. */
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

async function stashUnexpected(
  handle: CheckoutHandle,
  branch: string,
  stateBefore: FolderState,
  { label, writes }: { label: string; writes: readonly string[] },
): Promise<string | null> {
  const stateNow: FolderState = { head: await headCommit(handle), files: await treeOfFolder(handle) }
  const isAllowed = (path: string) => writes.some(own => path === own || path.startsWith(`${own}/`))
  const unexpected = (await differing(handle, stateBefore.files, stateNow.files)).filter(
    path => !isAllowed(path),
  )
  if (!unexpected.length) return null
  const committed =
    stateNow.head === stateBefore.head ? [] : await differing(handle, stateBefore.head, stateNow.head)
  if (committed.some(path => unexpected.includes(path))) {
    await keepCommits(handle, 'HEAD', branch)
    await gitOrThrow(handle, ['reset', '--soft', stateBefore.head])
  }
  return moveToStash(handle, label, unexpected, stateBefore.files)
}

/**
 * What was changed in these files since the last commit. Null: nothing. What was committed of them only because another stage has
 * taken the folder since the commit `since` is undone as well.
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
      const now = await treeOfFolder(handle)
      const changed = (await differing(handle, 'HEAD', now)).filter(path => files.includes(path))
      const entry = changed.length ? await moveToStash(handle, label, changed, 'HEAD') : null
      const kept = since ? await committedOnLeaving(handle, since, files) : []
      if (since && kept.length) await restore(handle, kept, { now: 'HEAD', before: since })
      return entry
    },
    { env, by: target, inFolder: true },
  )
