// What somebody has committed on a stage's branch themselves. The folder is switched to that branch under their hands, and an approval
// would merge and publish what they had meant for nobody yet.

import type { OwnCommit } from '../../../common/repositories'
import { makes } from '../../../common/stage-kinds'
import { resolveBase } from '../checkout/base-branch'
import { isDraftOf, unapprovedCommits } from '../checkout/not-approved'
import { openCheckout } from '../checkout/open'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { gitOrThrow } from '../commands/git'
import { APPROVED } from '../commands/refs'
import { ownCommits } from '../commands/whose-commits'
import type { StageTarget } from '../stage-branches/records'
import { branchOfWork } from './names'
import type { PhaseTarget } from './records'

/** What an approval doesn't merge, nobody is shown with it. */
const hasNoMerge = ({ stage }: StageTarget) => makes(stage.kind, 'deployment')

/** Whoever approves waits for it. Offline, what is known here has to do. */
const FETCH_TIMEOUT_MS = 5000

/**
 * Read beside the checkout's queue, the newest first. `fetches`: for an approval, which merges what colleagues have pushed to the branch by
 * then.
 */
export async function ownWork(
  target: StageTarget | PhaseTarget,
  { fetches: shouldFetch = false } = {},
): Promise<OwnCommit[]> {
  if (hasNoMerge(target)) return []
  const handle = await openCheckout(target.checkout)
  if (shouldFetch) await fetch(handle, FETCH_TIMEOUT_MS)
  const base = await resolveBase(handle, target.project.facts.branch)
  const merged = await tipsOf(handle, base)
  const branch = await tipsOf(handle, await branchOfWork(handle, target))
  const tips = [branch.local, branch.remote].filter(tip => tip !== null)
  const known = [merged.local, merged.remote].filter(tip => tip !== null)
  const { project, stage } = target
  // Its own work is what is approved.
  const others = { ...project, stages: project.stages.filter(({ number }) => number !== stage.number) }
  // The branch may have begun with a draft that was on the base branch for a moment.
  const isDraft = isDraftOf(others)
  const onBranch =
    tips.length && known.length ? await ownCommits(handle, [...tips, '--not', ...known], { isDraft }) : []
  return [...onBranch, ...(await unapprovedCommits(handle, base, others))]
}

/**
 * From now on these commits may be published with the rest of the base branch. Gives what the branch ends with, here and on the remote:
 * whatever comes to it later waits for its next approval. `areApproved`: not, since this one was refused.
 */
export async function noteApproved(
  target: StageTarget | PhaseTarget,
  commits: readonly OwnCommit[],
  areApproved = true,
): Promise<string[]> {
  if (hasNoMerge(target)) return []
  const handle = await openCheckout(target.checkout)
  const { local, remote } = await tipsOf(handle, await branchOfWork(handle, target))
  const tips = [...new Set([local, remote])].filter(tip => tip !== null)
  const named = [...commits.map(({ sha }) => sha), ...tips]
  if (!named.length) return tips
  const list = ['rev-list', '--stdin', '--no-walk=unsorted', '--parents']
  const all = await gitOrThrow(handle, list, { input: named.map(sha => `${sha}\n`).join('') })
  const lines = all
    .trim()
    .split('\n')
    .map(line => line.split(' '))
  // Each name costs nearly a millisecond, and stands for all below it, too.
  const below = new Set(lines.flatMap(([, ...parents]) => parents))
  const change = areApproved ? 'update' : 'delete'
  const input = lines.flatMap(([sha = '']) => (below.has(sha) ? [] : `${change} ${APPROVED}${sha} ${sha}\n`))
  await gitOrThrow(handle, ['update-ref', '--stdin'], { input: input.join('') })
  return tips
}
