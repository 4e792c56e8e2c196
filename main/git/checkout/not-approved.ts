// What somebody has committed on the base branch here themselves, and no approval has brought along yet. A new clone has that branch
// checked out, so whoever tries something there does it on the branch that everybody gets.

import type { OwnCommit } from '../../../common/repositories'
import type { Checkout } from '../checkout-types'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { localRef, PROPOSALS, remoteRef } from '../commands/refs'
import { ownCommits } from '../commands/whose-commits'
import { open } from './open'

/** Names what was shown with an approval. A merge doesn't tell: the stage may have been approved on another computer. */
const APPROVED = 'refs/plovin/approved/'

export async function notApproved(handle: CheckoutHandle, base: string): Promise<OwnCommit[]> {
  const { local, remote } = await tipsOf(handle, base)
  if (!local || !remote || local === remote) return []
  const [ours, theirs] = [localRef(base), remoteRef(base)]
  // Whoever approves a stage is shown what its branch brings.
  const merges = ['--first-parent', '--merges', '--grep=^Plovin-Project: ']
  const merged = await must(handle, ['log', ...merges, '--format=%P', `${theirs}..${ours}`, '--'])
  const branches = merged.split('\n').flatMap(parents => parents.split(' ').slice(1))
  const approved = [`--glob=${APPROVED}*`, `--glob=${remoteRef(PROPOSALS)}*`]
  return ownCommits(handle, ours, '--not', theirs, ...approved, ...branches)
}

/** From now on these commits may be published with the rest of the base branch. */
export async function noteApproved(checkout: Checkout, commits: readonly OwnCommit[]): Promise<void> {
  if (!commits.length) return
  const input = commits.map(({ sha }) => `update ${APPROVED}${sha} ${sha}\n`).join('')
  await must(await open(checkout), ['update-ref', '--stdin'], { input })
}

/** The last commit of the base branch that is without these; null when the remote has all that came before them. */
export async function lastWithout(
  handle: CheckoutHandle,
  base: string,
  commits: readonly OwnCommit[],
): Promise<string | null> {
  const range = `${remoteRef(base)}..${localRef(base)}`
  const list = await must(handle, ['rev-list', '--topo-order', '--parents', range, '--'])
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
  return parentsOf.has(last) ? last : null
}
