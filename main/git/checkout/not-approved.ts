// What somebody has committed themselves on a branch that approvals publish, and none of them has brought along yet. A new clone has the
// base branch checked out, so whoever tries something there does it on the branch that everybody gets.

import type { OwnCommit } from '../../../common/repositories'
import { branchTips, tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { isAncestor } from '../commands/is-ancestor'
import { APPROVED, localRef, PROPOSALS, remoteRef, shownRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { ownCommits } from '../commands/whose-commits'

/** A merge doesn't tell what was shown: the stage may have been approved on another computer. */
const SHOWN = [`--glob=${APPROVED}*`, `--glob=${remoteRef(PROPOSALS)}*`]

/** The newest first. Of a stage's branch, what the base branch has is that one's matter. */
export async function notApproved(handle: CheckoutHandle, base: string, branch = base): Promise<OwnCommit[]> {
  if (!(await hasRef(handle, localRef(branch)))) return []
  const range = await unpublished(handle, base, branch)
  const own = await ownCommits(handle, [...range, ...SHOWN], { onBase: branch === base })
  if (!own.length) return []
  // Whoever approves a stage is shown what its branch brings, and not what stood on the base branch before.
  const merges = ['--first-parent', '--merges', '--grep=^Plovin-Project: ']
  const merged = (await must(handle, ['log', ...merges, '--format=%P', ...range, '--'])).split('\n')
  const shown = new Set<string>()
  for (const [before = '', ...branches] of merged.filter(Boolean).map(parents => parents.split(' ')))
    for (const commit of (await must(handle, ['rev-list', ...branches, '--not', before, '--'])).split('\n'))
      shown.add(commit)
  return own.filter(({ sha }) => !shown.has(sha))
}

/**
 * Finds what others have pushed to a stage's branch since its approval here, whose merge may come much later. Until the next fetch the
 * remote's branch counts as it stood then, so that no merge brings more along.
 */
export async function leaveLate(handle: CheckoutHandle, branch: string, base: string): Promise<OwnCommit[]> {
  const shown = await sha(handle, shownRef(branch))
  // Once that is merged, later approvals count, wherever they are given.
  if (!shown || (await isAncestor(handle, shown, localRef(base)))) return []
  const [theirs, below] = [await tipsOf(handle, branch), await tipsOf(handle, base)]
  if (!theirs.remote) return []
  const known = [shown, below.local, below.remote].filter(tip => tip !== null)
  const range = [theirs.remote, '--not', ...known, ...SHOWN]
  const late = await ownCommits(handle, range)
  if (!late.length) return []
  // With work of the application, too, the stage has had another round since then: a later approval stands for that.
  const news = await must(handle, ['rev-list', '--no-merges', ...range, '--'])
  if (news.split('\n').some(commit => commit && !late.some(own => own.sha === commit))) return []
  await must(handle, ['update-ref', remoteRef(branch), shown])
  return late
}

/** Whether somebody has made all themselves that these tips have and the base branch lacks, and no approval has named any of it. */
export async function isOwnAlone(
  handle: CheckoutHandle,
  tips: readonly string[],
  base: string,
): Promise<boolean> {
  const range = [...tips, '--not', localRef(base)]
  const own = await ownCommits(handle, [...range, ...SHOWN])
  const all = await must(handle, ['rev-list', '--count', '--no-merges', ...range, '--'])
  return own.length > 0 && own.length === Number(all)
}

/** What the remote lacks of a branch, also when it has no such branch. */
async function unpublished(handle: CheckoutHandle, base: string, branch: string): Promise<string[]> {
  const [own, below] = await branchTips(handle, [branch, base])
  const known = [own?.remote, below?.remote, branch === base ? null : below?.local]
  // Somebody may have renamed it there.
  const others = below?.remote ? [] : ['--remotes=origin']
  return [localRef(branch), '--not', ...others, ...known.filter(tip => typeof tip === 'string')]
}

/** The branch's last commit that is without these; null when it has begun with them. */
export async function lastWithout(
  handle: CheckoutHandle,
  commits: readonly OwnCommit[],
  base: string,
  branch = base,
): Promise<string | null> {
  const range = await unpublished(handle, base, branch)
  const list = await must(handle, ['rev-list', '--topo-order', '--parents', ...range, '--'])
  const parentsOf = new Map(
    list.split('\n').map(line => {
      const [commit = '', ...parents] = line.split(' ')
      return [commit, parents]
    }),
  )
  const having = new Set(commits.map(({ sha }) => sha))
  for (const [commit, parents] of [...parentsOf].reverse())
    if (parents.some(parent => having.has(parent))) having.add(commit)
  let [last = ''] = parentsOf.keys()
  while (having.has(last)) last = parentsOf.get(last)?.[0] ?? ''
  return last || null
}

/** The same of the base branch, where nothing that was approved may be missing: throws when such work stands on them. */
export async function wholeWithout(
  handle: CheckoutHandle,
  commits: readonly OwnCommit[],
  base: string,
): Promise<string | null> {
  const last = await lastWithout(handle, commits, base)
  const range = [...(await unpublished(handle, base, base)), ...(last ? [last] : [])]
  const own = new Set(commits.map(({ sha }) => sha))
  const above = (await must(handle, ['rev-list', '--no-merges', ...range, '--'])).split('\n')
  if (above.every(commit => !commit || own.has(commit))) return last
  throw new GitError(
    `Somebody has committed “${commits[0]?.subject}” on ${base} themselves, nobody has approved that, and newer work stands on it. Push ${base} if everybody may have it, then retry.`,
  )
}
