// The approved base branch: the remote's, and on top of it what was approved here and waits for its push. Only approvals
// write it. The user's own branch of that name follows it, and is never published.

import { OS } from '../../core/platform'
import { tipsOf } from '../commands/branch-tips'
import { askGit, type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef, waitingRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import { fastForward } from './base-branch'
import { mergeHere } from './merge-here'
import { onBranch } from './on-branch'
import { inSpareWorkTree, isSpareWorkTree } from './spare-work-tree'
import { goTo } from './switch-to'

/** Where the approved base branch ends. Null: nothing was approved yet, and the remote doesn't have the branch. */
export const approvedTip = async (handle: CheckoutHandle, base: string): Promise<string | null> =>
  (await sha(handle, waitingRef(base))) ?? (await sha(handle, remoteRef(base)))

/**
 * The user's own base branch, if it isn't the approved one. Somebody may have tried work out there and taken it off again, so that
 * it has that in its history alone.
 */
export const placeOfTrials = async (handle: CheckoutHandle, base: string): Promise<string[]> =>
  (await approvedTip(handle, base)) ? [localRef(base)] : []

/** Notes that the approved base branch ends with this commit, which the remote still has to get. Null: it has all. */
export async function setWaiting(handle: CheckoutHandle, base: string, tip: string | null): Promise<void> {
  await must(handle, tip ? ['update-ref', waitingRef(base), tip] : ['update-ref', '-d', waitingRef(base)])
}

/** Runs `work` in a spare work tree that has this commit checked out, and no branch. */
export async function beside<T>(
  handle: CheckoutHandle,
  commit: string,
  work: (place: CheckoutHandle) => Promise<T>,
): Promise<T> {
  const switchAndWork = async (place: CheckoutHandle) => {
    await must(place, ['switch', '--quiet', '--detach', commit])
    return work(place)
  }
  return isSpareWorkTree(handle) ? switchAndWork(handle) : inSpareWorkTree(handle, switchAndWork)
}

/** Joins what waits here with what others have pushed since, as last fetched. Throws when that conflicts. */
export async function levelBase(handle: CheckoutHandle, base: string): Promise<void> {
  const waiting = await sha(handle, waitingRef(base))
  const remote = await sha(handle, remoteRef(base))
  if (!waiting || !remote) return
  if (await isAncestor(handle, waiting, remote)) return setWaiting(handle, base, null)
  if (await isAncestor(handle, remote, waiting)) return

  const joined = await beside(handle, waiting, async place => {
    const { code, conflicts, ...result } = await mergeHere(place, remote, `origin/${base}`, [joining(base)])
    if (code === 0) return sha(place, 'HEAD')
    const resolved = conflicts.length ? await asResolvedByUser(place, base, remote) : null
    if (resolved) return resolved
    // The user needs both sides on their own branch to resolve it.
    const isHere = await isAncestor(handle, waiting, localRef(base))
    const sentence = isHere || !conflicts.length ? apartSentence : ownApartSentence
    throw new GitError(sentence(handle, base, conflicts, why({ ...result, code })), conflicts.length > 0)
  })
  await setWaiting(handle, base, joined)
}

const joining = (base: string) => `Merge remote-tracking branch 'origin/${base}'`

const treeOf = (handle: CheckoutHandle, commit: string) => must(handle, ['rev-parse', `${commit}^{tree}`])

function apartSentence(handle: CheckoutHandle, base: string, conflicts: string[], reason: string): string {
  const changed = `${base} changed on the remote and doesn’t merge cleanly with ${OS.thisDevice}’s`
  return conflicts.length
    ? `${changed}: both have changed ${someOf(conflicts)}. Merge origin/${base} into ${base} in ${handle.display}, then retry.`
    : `${changed}: ${reason}`
}

/** Like `apartSentence`, while what was approved waits here for its push: the user finds it by the name of its ref. */
function ownApartSentence(handle: CheckoutHandle, base: string, conflicts: string[], reason: string): string {
  const lacks = `${base} in ${handle.display} lacks what was approved`
  return conflicts.length
    ? `${lacks}: your own commits there have changed ${someOf(conflicts)}, too. Merge ${waitingName(base)} into ${base} in ${handle.display}, then retry.`
    : `${lacks}: ${reason}`
}

/** By this name git finds the ref, as in “git merge plovin/base/main”. */
const waitingName = (base: string) => waitingRef(base).slice('refs/'.length)

/**
 * Merges `remote` once the user has merged both sides on their own base branch: the files with conflicts become as they have
 * them there. Null: they haven't.
 */
async function asResolvedByUser(place: CheckoutHandle, base: string, remote: string): Promise<string | null> {
  const theirs = localRef(base)
  for (const side of ['HEAD', remote]) {
    if (!(await isAncestor(place, (await sha(place, side)) ?? '', theirs))) return null
  }
  const author = await identity(place)
  await git(place, [...author, 'merge', '--no-ff', '--no-commit', '--quiet', remote])
  const conflicts = await must(place, ['diff', '--name-only', '--diff-filter=U', '-z'])
  for (const path of conflicts.split('\0').filter(Boolean)) {
    const entry = await askGit(place, ['ls-tree', '-z', theirs, ...literalPaths([path])])
    const [, mode, blob] = /^(\d+) \w+ (\w+)/.exec(entry ?? '') ?? []
    const change = mode ? ['--add', '--cacheinfo', `${mode},${blob},${path}`] : ['--force-remove', '--', path]
    await must(place, ['update-index', ...change])
  }
  const tree = (await must(place, ['write-tree'])).trim()
  const parents = ['-p', 'HEAD', '-p', remote]
  const commit = await must(place, [...author, 'commit-tree', tree, ...parents, '-m', joining(base)])
  await must(place, ['reset', '--quiet', '--hard', 'HEAD'])
  return commit.trim()
}

/**
 * Has the user's own base branch follow the approved one: it is moved forward, or what was approved is merged into it.
 * Throws when that can't be done, with the sentence that says what the user can do.
 */
export async function syncBase(handle: CheckoutHandle, base: string): Promise<void> {
  await levelBase(handle, base)
  const approved = await approvedTip(handle, base)
  if (!approved) return
  const { local, remote } = await tipsOf(handle, base)
  if (!local) {
    const start = remote ? ['--track', base, remoteRef(base)] : ['--no-track', base, approved]
    await must(handle, ['branch', '--quiet', ...start])
  }
  if (await isAncestor(handle, approved, localRef(base))) return
  if (!local || (await isAncestor(handle, local, approved))) return fastForward(handle, base, approved)

  // The user has commits of their own there.
  await onBranch(handle, base, async place => {
    const merged = await mergeHere(place, approved, `origin/${base}`, [joining(base)])
    if (merged.code === 0) return
    const isConflict = merged.conflicts.length > 0
    const sentence = approved === remote ? apartSentence : ownApartSentence
    throw new GitError(sentence(handle, base, merged.conflicts, why(merged)), isConflict)
  })
}

/** Checks the user's base branch out, level with the approved one. */
export async function goToBase(handle: CheckoutHandle, base: string): Promise<void> {
  await syncBase(handle, base)
  await goTo(handle, base)
}

/**
 * The commit with which new work begins: the end of the user's base branch, if that has all that was approved and something
 * more, else of the approved one.
 */
export async function startOfWork(handle: CheckoutHandle, base: string): Promise<string> {
  const approved = await approvedTip(handle, base)
  const local = await sha(handle, localRef(base))
  if (!approved || !local) return approved ?? localRef(base)
  if (approved === local || !(await isAncestor(handle, approved, local))) return approved
  return (await treeOf(handle, local)) === (await treeOf(handle, approved)) ? approved : local
}
