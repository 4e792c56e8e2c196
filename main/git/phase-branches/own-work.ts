// Finds the commits that people have made themselves on the branch of a stage or phase. The folder may have been
// switched to that branch without their noticing, and an approval would publish the commits. So they are shown with it,
// and approved by name.

import type { OwnCommit } from '../../../common/repositories'
import { makes } from '../../../common/stage-kinds'
import { resolveBase } from '../checkout/base-branch'
import { isDraftOf, unapprovedCommits } from '../checkout/not-approved'
import { open } from '../checkout/open'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { must } from '../commands/git'
import { APPROVED } from '../commands/refs'
import { ownCommits } from '../commands/whose-commits'
import type { StageTarget } from '../stage-branches/records'
import { branchOfWork } from './names'
import type { PhaseTarget } from './records'

/** Approving a deployment merges nothing, so there are no commits to show with it. */
const hasNoMerge = ({ stage }: StageTarget) => makes(stage.kind, 'deployment')

/** Short, since whoever approves is waiting. Offline, the last fetch has to do. */
const FETCH_TIMEOUT_MS = 5000

/**
 * The commits that the next approval would publish, the newest first. `shouldFetch` is set for the approval itself,
 * which also merges what colleagues have pushed by then. Doesn't wait for the checkout's queue.
 */
export async function ownWork(
  target: StageTarget | PhaseTarget,
  { shouldFetch = false } = {},
): Promise<OwnCommit[]> {
  if (hasNoMerge(target)) return []
  const handle = await open(target.checkout)
  if (shouldFetch) await fetch(handle, FETCH_TIMEOUT_MS)
  const base = await resolveBase(handle, target.project.facts.branch)
  const baseTips = await tipsOf(handle, base)
  const branchTips = await tipsOf(handle, await branchOfWork(handle, target))
  const tips = [branchTips.local, branchTips.remote].filter(tip => tip !== null)
  const merged = [baseTips.local, baseTips.remote].filter(tip => tip !== null)

  const { project, stage } = target
  // A draft is work of a stage that isn't approved yet. This stage's own work is what is being approved, so it doesn't
  // count as one.
  const otherStages = { ...project, stages: project.stages.filter(({ number }) => number !== stage.number) }
  // The branch may have begun with a draft that was on the base branch for a while.
  const isDraft = isDraftOf(otherStages)
  const onBranch =
    tips.length && merged.length ? await ownCommits(handle, [...tips, '--not', ...merged], { isDraft }) : []
  return [...onBranch, ...(await unapprovedCommits(handle, base, otherStages))]
}

/**
 * Notes that these commits are approved and may be published with the base branch. When `areApproved` is false, takes
 * that back: the approval was refused. Gives the last commits of the branch, here and on the remote: the approval
 * covers nothing after them.
 */
export async function noteApproved(
  target: StageTarget | PhaseTarget,
  commits: readonly OwnCommit[],
  areApproved = true,
): Promise<string[]> {
  if (hasNoMerge(target)) return []
  const handle = await open(target.checkout)
  const { local, remote } = await tipsOf(handle, await branchOfWork(handle, target))
  const tips = [...new Set([local, remote])].filter(tip => tip !== null)
  const approvedShas = [...commits.map(({ sha }) => sha), ...tips]
  if (!approvedShas.length) return tips

  const list = ['rev-list', '--stdin', '--no-walk=unsorted', '--parents']
  const all = await must(handle, list, { input: approvedShas.map(sha => `${sha}\n`).join('') })
  const lines = all
    .trim()
    .split('\n')
    .map(line => line.split(' '))
  // A reference stands for all commits before it, too, and each costs nearly a millisecond. So parents of others get none.
  const parentShas = new Set(lines.flatMap(([, ...parents]) => parents))
  const change = areApproved ? 'update' : 'delete'
  const input = lines.flatMap(([sha = '']) =>
    parentShas.has(sha) ? [] : `${change} ${APPROVED}${sha} ${sha}\n`,
  )
  await must(handle, ['update-ref', '--stdin'], { input: input.join('') })
  return tips
}
