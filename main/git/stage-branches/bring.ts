// Brings one approved commit to the approved base branch, with all that is below it and nothing else.

import { approvedTip, beside, levelBase, setWaiting, syncBase } from '../checkout/approved-base'
import { mergeHere } from '../checkout/merge-here'
import { mergedTrailer } from '../checkout/merged-tips'
import { askGit, type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { secretToHoldBack } from '../commands/held-back'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import { approvedIn, firstOwnCommit, type MarkOwner } from './landed'
import { joinParagraphs, stageSubject } from './names'

interface Bringing {
  /** The approved commit. */
  commit: string
  /** The branch that it is on, for messages. */
  branch: string
  base: string
  /** The merge's message. The last paragraph has the lines by which it is found again. */
  paragraphs: string[]
  /** What the user does once the conflicts are resolved: "retry". */
  again: string
}

/**
 * Merges the commit into the approved base branch, and gives the merge. The push is left to `pushBase`. Throws at a conflict,
 * and the branch is then as before.
 */
export async function bringToBase(
  handle: CheckoutHandle,
  owner: MarkOwner,
  { commit, branch, base, paragraphs, again }: Bringing,
): Promise<string> {
  await levelBase(handle, base)
  const tip = await approvedTip(handle, base)
  // A secret that the base branch has already doesn't stop the merge: the next push of that branch reports it.
  const secret = await secretToHoldBack(handle, commit, tip ?? undefined)
  if (secret) {
    throw new GitError(
      `${secret.what}, and git keeps that though the line is deleted later. So ${branch} isn’t merged. Replace the secret by a new one, here too, or push ${branch} yourself if everybody may read it. Then ${again}.`,
    )
  }

  const triedOn = await placesOfTrial(handle, owner, commit, base)
  const text = triedOn.length
    ? [...paragraphs.slice(0, -1), `${paragraphs.at(-1)}\n${mergedTrailer(commit)}`]
    : paragraphs
  const revision = triedOn.length ? await withoutHistory(handle, owner, commit, { triedOn, text }) : commit

  const start = tip ?? (await forkOf(handle, commit, localRef(base))) ?? commit
  const merge = await beside(handle, start, async place => {
    const { conflicts, isRefused, ...result } = await mergeHere(place, revision, branch, text)
    if (result.code === 0) return sha(place, 'HEAD')
    if (conflicts.length) {
      const isConflict = true
      throw new GitError(
        `${branch} conflicts with ${base} in ${someOf(conflicts)}. Resolve it in ${handle.display}, then ${again}.`,
        isConflict,
      )
    }
    const reason = why(result)
    throw new GitError(
      isRefused
        ? `The repository’s own check has refused to merge ${branch} into ${base}: ${reason.replace(/\.$/, '')}. Mend that in ${handle.display}, then ${again}.`
        : `Couldn’t merge ${branch} into ${base}: ${reason}`,
    )
  }).catch(async error => {
    // To resolve the conflict, the user needs all of the base branch. When their own commits there are in its way, they come first.
    const apart = await syncBase(handle, base).then(
      () => null,
      reason => reason,
    )
    throw apart instanceof GitError && apart.isConflict ? apart : error
  })
  await setWaiting(handle, base, merge)
  return merge ?? commit
}

const forkOf = async (handle: CheckoutHandle, one: string, other: string): Promise<string | null> =>
  (await askGit(handle, ['merge-base', one, other], /not a valid|bad revision/i))?.trim() || null

// ── Work that was tried out before ───────────────────────────────────────────────────────────────────────────────

/** A branch that has had some of the work before its approval. */
interface Trial {
  tip: string
  /** The first commit of the work. */
  first: string
}

/**
 * Somebody may have merged the work to try it out, and taken it off again in whatever way. For git it then counts as merged
 * for good: on the base branch if they have pushed that, else on their own.
 */
async function placesOfTrial(
  handle: CheckoutHandle,
  owner: MarkOwner,
  commit: string,
  base: string,
): Promise<Trial[]> {
  const places: Trial[] = []
  const oldest = await firstOwnCommit(handle, owner, commit)
  for (const tip of new Set([await approvedTip(handle, base), await sha(handle, localRef(base))])) {
    if (!oldest || !tip || !(await isAncestor(handle, oldest, tip))) continue
    // The branch may go on from work that was approved.
    const approvedTips = await approvedIn(handle, owner, `${oldest}..${tip}`)
    const first = await firstOwnCommit(handle, owner, commit, approvedTips)
    if (first && (await isAncestor(handle, first, tip))) places.push({ tip, first })
  }
  return places
}

/**
 * A commit with the same files, whose history has nothing of the work before it. Git merges that as if the work had never been
 * there.
 */
async function withoutHistory(
  handle: CheckoutHandle,
  owner: MarkOwner,
  commit: string,
  { triedOn, text }: { triedOn: Trial[]; text: string[] },
): Promise<string> {
  const starts = new Set<string>()
  for (const trial of triedOn) {
    const start = await forkOf(handle, commit, await tipBeforeTrial(handle, trial))
    if (start) starts.add(start)
  }
  const parents = [...starts].flatMap(start => ['-p', start])
  const message = joinParagraphs(`${stageSubject(owner.stage)} as approved`, text.at(-1))
  const args = [...(await identity(handle)), 'commit-tree', `${commit}^{tree}`, ...parents, '-m', message]
  return (await must(handle, args)).trim()
}

/** Where the branch ended before it had the first commit of the work. */
async function tipBeforeTrial(handle: CheckoutHandle, { tip, first }: Trial): Promise<string> {
  const list = async (option: string) =>
    (await must(handle, ['rev-list', option, `${first}..${tip}`, '--'])).split('\n').filter(Boolean)
  const withWork = new Set(await list('--ancestry-path'))
  // Along the branch itself, from its end back to the merge that has brought the work.
  const broughtBy = (await list('--first-parent')).findLast(commit => withWork.has(commit))
  const before = broughtBy && (await sha(handle, `${broughtBy}^`))
  return before && before !== first ? before : `${first}^`
}
