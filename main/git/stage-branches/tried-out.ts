// Somebody may have merged a stage's work to try it out before its approval, and taken it off again in whatever way. For git it
// then counts as merged for good, and a merge would bring nothing of it. So it is merged as if nobody had seen it before.

import { approvedTip } from '../checkout/approved-base'
import { mergedTrailer } from '../checkout/merged-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { mergeBase } from '../commands/merge-base'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { approvedIn, firstOwnCommit, type MarkOwner } from './landed'
import { joinParagraphs, stageSubject } from './names'

interface Merging {
  /** The approved commit. */
  commit: string
  base: string
  /** The paragraphs of the merge's message. */
  text: string[]
}

/**
 * Gives the revision to merge for an approved commit, and the merge's message. That is the commit itself, unless its work was
 * tried out: then it is another one with the same files, and the message names the approved one.
 */
export async function asNeverSeen(
  handle: CheckoutHandle,
  owner: MarkOwner,
  { commit, base, text }: Merging,
): Promise<{ revision: string; text: string[] }> {
  const asItIs = { revision: commit, text }
  const tipsBefore = await tipsBeforeTrials(handle, owner, { commit, base })
  if (!tipsBefore.length) return asItIs

  // Git merges what has changed since the last common commit. This one has the work's files, and goes on from where the
  // branches were without the work: so all of the work counts as new.
  const starts = await Promise.all(tipsBefore.map(tip => mergeBase(handle, commit, tip)))
  const parents = [...new Set(starts)].flatMap(start => (start ? ['-p', start] : []))
  const lines = `${text.at(-1)}\n${mergedTrailer(commit)}`
  const message = joinParagraphs(`${stageSubject(owner.stage)} as approved`, lines)
  const args = [...(await identity(handle)), 'commit-tree', `${commit}^{tree}`, ...parents, '-m', message]
  return { revision: (await must(handle, args)).trim(), text: [...text.slice(0, -1), lines] }
}

/**
 * Where branches ended before somebody tried the work out there: the approved base branch if they have pushed their trial,
 * else the user's own. Empty: nobody has tried it out.
 */
async function tipsBeforeTrials(
  handle: CheckoutHandle,
  owner: MarkOwner,
  { commit, base }: Pick<Merging, 'commit' | 'base'>,
): Promise<string[]> {
  const oldest = await firstOwnCommit(handle, owner, commit)
  if (!oldest) return []
  const tips = new Set([await approvedTip(handle, base), await sha(handle, localRef(base))])
  const tipsBefore: string[] = []
  for (const tip of tips) {
    if (!tip || !(await isAncestor(handle, oldest, tip))) continue
    // The work may go on from some that was approved.
    const approvedTips = await approvedIn(handle, owner, `${oldest}..${tip}`)
    const first = await firstOwnCommit(handle, owner, commit, approvedTips)
    if (first && (await isAncestor(handle, first, tip))) {
      tipsBefore.push(await tipBefore(handle, first, tip))
    }
  }
  return tipsBefore
}

/** Where the branch that ends with `tip` ended before it had the commit `first`. */
async function tipBefore(handle: CheckoutHandle, first: string, tip: string): Promise<string> {
  const list = async (option: string) =>
    (await must(handle, ['rev-list', option, `${first}..${tip}`, '--'])).split('\n').filter(Boolean)
  const withWork = new Set(await list('--ancestry-path'))
  // Along the branch itself, from its end back to the merge that has brought the work.
  const broughtBy = (await list('--first-parent')).findLast(commit => withWork.has(commit))
  const before = broughtBy && (await sha(handle, `${broughtBy}^`))
  return before && before !== first ? before : `${first}^`
}
