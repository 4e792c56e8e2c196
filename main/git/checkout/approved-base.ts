// The approved base branch: the remote's, and on top of it what was approved here and waits for its push. Only approvals
// write it. The user's own branch of that name follows it, and is never published.

import { OS } from '../../core/platform'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { hasRemote } from '../commands/has-remote'
import { howToMerge } from '../commands/how-to-merge'
import { isAncestor } from '../commands/is-ancestor'
import { workBranches } from '../commands/is-work-branch'
import { localRef, remoteRef, waitingRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import { filesBeside, mergeAsResolved } from './as-resolved'
import { fastForward } from './base-branch'
import { joinSinceLevel } from './join-since-level'
import { type MergeResult, mergeHere, mergeOnto } from './merge-here'
import { onBranch } from './on-branch'
import { goTo } from './switch-to'

/**
 * The reference that stands for the approved base branch. Without a remote, the first approval is built on the user's own branch:
 * there is nobody else to keep it from.
 */
async function approvedRef(handle: CheckoutHandle, base: string): Promise<string> {
  if (await hasRef(handle, waitingRef(base))) return waitingRef(base)
  return (await hasRemote(handle)) ? remoteRef(base) : localRef(base)
}

/** Where the approved base branch ends. Null: nothing was approved yet, and the remote doesn't have the branch. */
export const approvedTip = async (handle: CheckoutHandle, base: string): Promise<string | null> =>
  sha(handle, await approvedRef(handle, base))

/**
 * Branches that may have work in their history alone, and not in their files: somebody may have tried it out on their
 * own base branch and taken it off again, and stages and phases begin there. Gives full names, and patterns for git as
 * "refs/heads/plovin/*".
 */
export async function placesOfTrials(handle: CheckoutHandle, base: string): Promise<string[]> {
  const ref = await approvedRef(handle, base)
  const isOther = ref !== localRef(base) && (await hasRef(handle, ref))
  return [...(isOther ? [localRef(base)] : []), ...(await workBranches())]
}

/** Notes that the approved base branch ends with this commit, which the remote still has to get. Null: it has all. */
export async function setWaiting(handle: CheckoutHandle, base: string, tip: string | null): Promise<void> {
  await must(handle, tip ? ['update-ref', waitingRef(base), tip] : ['update-ref', '-d', waitingRef(base)])
}

/** Joins what waits here with what others have pushed since, as last fetched. Throws when that conflicts. */
export async function levelBase(handle: CheckoutHandle, base: string): Promise<void> {
  const waiting = await sha(handle, waitingRef(base))
  const remote = await sha(handle, remoteRef(base))
  const difference = waiting && remote && (await aheadBehind(handle, waiting, remote))
  if (!difference) return
  if (!difference.ahead) return setWaiting(handle, base, null)
  if (!difference.behind) return

  const sides = { onto: waiting, other: remote }
  const joined = await joinSinceLevel(handle, { ...sides, approved: 'onto', base, message: joining(base) })
  if (joined) return setWaiting(handle, base, joined)
  const merged = await mergeOnto(handle, waiting, remote, `origin/${base}`, [joining(base)])
  if (merged.merge) return setWaiting(handle, base, merged.merge)

  const isConflict = merged.conflicts.length > 0
  const canBeResolved = isConflict || beganApart(merged)
  const resolved = canBeResolved ? await asResolvedByUser(handle, base, sides) : null
  if (resolved) return setWaiting(handle, base, resolved)
  // The user needs both sides on their own branch to resolve it.
  const hasWaiting = await isAncestor(handle, waiting, localRef(base))
  const sentence = hasWaiting || !isConflict ? apartSentence : ownApartSentence
  throw new GitError(sentence(handle, base, merged), isConflict)
}

/**
 * Whether the two have no commit in common. So it is when a repository was made elsewhere, maybe with a license in it, and
 * became the remote of this one later.
 */
const beganApart = ({ stderr }: MergeResult): boolean => /refusing to merge unrelated histories/.test(stderr)

const joining = (base: string) => `Merge remote-tracking branch 'origin/${base}'`

const treeOf = (handle: CheckoutHandle, commit: string) => must(handle, ['rev-parse', `${commit}^{tree}`])

/** Says what the user can do when the remote's base branch and the one here don't go together. */
function apartSentence(handle: CheckoutHandle, base: string, merged: MergeResult): string {
  const { conflicts } = merged
  if (beganApart(merged)) {
    const how = howToMerge(`origin/${base}`, base, '--no-edit --autostash --allow-unrelated-histories')
    return `${base} on the remote has begun on its own, without what is in ${handle.display}. If the two belong together, merge origin/${base} into ${base} there, then retry. ${how}`
  }
  const changed = `${base} changed on the remote and doesn’t merge cleanly with ${OS.thisDevice}’s`
  return conflicts.length
    ? `${changed}: both have changed ${someOf(conflicts)}. Merge origin/${base} into ${base} in ${handle.display}, then retry. ${howToMerge(`origin/${base}`, base)}`
    : `${changed}: ${why(merged)}`
}

/** Like `apartSentence`, while what was approved waits here for its push: the user finds it by the name of its ref. */
function ownApartSentence(handle: CheckoutHandle, base: string, merged: MergeResult): string {
  const { conflicts } = merged
  const lacks = `${base} in ${handle.display} lacks what was approved`
  return conflicts.length
    ? `${lacks}: your own commits there have changed ${someOf(conflicts)}, too. Merge ${waitingName(base)} into ${base} in ${handle.display}, then retry. ${howToMerge(waitingName(base), base)}`
    : `${lacks}: ${why(merged)}`
}

/** By this name git finds the ref, as in “git merge plovin/base/main”. */
const waitingName = (base: string) => waitingRef(base).slice('refs/'.length)

/** The name by which the user merges the approved base branch: without their own commits, unlike their own branch. */
export const approvedName = async (handle: CheckoutHandle, base: string): Promise<string> =>
  (await approvedRef(handle, base)).replace(/^refs\/(?:heads\/|remotes\/)?/, '')

/**
 * Merges both sides once the user has merged them on their own base branch: the files with conflicts become as they are there.
 * Null: they haven't.
 */
async function asResolvedByUser(
  handle: CheckoutHandle,
  base: string,
  sides: { onto: string; other: string },
): Promise<string | null> {
  const resolved = localRef(base)
  for (const side of [sides.onto, sides.other]) {
    if (!(await isAncestor(handle, side, resolved))) return null
  }
  const unrelated = { files: await filesBeside(handle, resolved, sides), branch: base }
  return mergeAsResolved(handle, { ...sides, resolved, unrelated, message: joining(base) })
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
  const difference = await aheadBehind(handle, localRef(base), approved)
  if (!difference?.behind) return
  if (!difference.ahead) return fastForward(handle, base, approved)

  // The user has commits of their own there.
  const subject = approved === remote ? joining(base) : `Merge what was approved into ${base}`
  const sides = { onto: (await sha(handle, localRef(base))) ?? '', other: approved }
  const joined = await joinSinceLevel(handle, { ...sides, approved: 'other', base, message: subject })
  if (joined) return fastForward(handle, base, joined)
  await onBranch(handle, base, async place => {
    const merged = await mergeHere(place, approved, `origin/${base}`, [subject])
    if (merged.code === 0) return
    const isConflict = merged.conflicts.length > 0
    const sentence = approved === remote ? apartSentence : ownApartSentence
    throw new GitError(sentence(handle, base, merged), isConflict)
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
