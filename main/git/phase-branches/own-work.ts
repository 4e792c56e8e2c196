// Finds the commits that people have made themselves on the branch of a stage or phase. The folder may have been
// switched to that branch without their noticing, and an approval would publish the commits. So they are shown with it,
// and approved by name.

import { join } from 'node:path'
import type { OwnCommit } from '../../../common/repositories'
import { makes } from '../../../common/stage-kinds'
import { resolveBase } from '../checkout/base-branch'
import { isDraftOf, unapprovedCommits } from '../checkout/not-approved'
import { open } from '../checkout/open'
import { lockedGit } from '../checkout/queue'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { APPROVED } from '../commands/refs'
import { ownCommits } from '../commands/whose-commits'
import { exists } from '../exists'
import { nameCommit } from '../stage-branches/name-commit'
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
  const { local, remote } = await tipsOf(handle, await branchOfWork(handle, target))
  return ownWorkUpTo(
    handle,
    target,
    [local, remote].filter(tip => tip !== null),
  )
}

/** The same for a branch that ends with these commits. */
async function ownWorkUpTo(
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  tips: readonly string[],
): Promise<OwnCommit[]> {
  const base = await resolveBase(handle, project.facts.branch)
  const baseTips = await tipsOf(handle, base)
  const merged = [baseTips.local, baseTips.remote].filter(tip => tip !== null)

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
 * Names the one commit that an approval of the stage is for: all below it is approved, and nothing else is. It has what
 * the stage's branch has here and on the remote, and what the user has written into the stage's documents. `shown` are
 * people's own commits that were shown with the approval.
 *
 * Throws when the two sides of the branch don't go together, or when the branch has own commits that weren't shown. Gives
 * the commit as `nameCommit` does, and null when the repository is gone.
 */
export async function noteApproved(
  target: StageTarget,
  shown: readonly OwnCommit[],
  { generatedPaths }: { generatedPaths?: readonly string[] } = {},
): Promise<string[] | null> {
  if (hasNoMerge(target)) return []
  if (!(await exists(join(target.checkout.path, '.git')))) return null
  const work = async (handle: CheckoutHandle) => {
    const commits = await nameCommit(handle, target, generatedPaths)
    const shownShas = shown.map(({ sha }) => sha)
    const unseen = (await ownWorkUpTo(handle, target, commits)).find(({ sha }) => !shownShas.includes(sha))
    if (unseen) throw new GitError(`“${unseen.subject}” has just been added. Look at it, then approve.`)
    await writeNotes(handle, [...shownShas, ...commits], 'update')
    return commits
  }
  return lockedGit(target.checkout, work, { by: target })
}

/** Notes that people's own commits on a phase's branch were approved with it. */
export async function notePhaseApproved(target: PhaseTarget, shown: readonly OwnCommit[]): Promise<void> {
  const handle = await open(target.checkout)
  const { local, remote } = await tipsOf(handle, await branchOfWork(handle, target))
  const tips = [local, remote].filter(tip => tip !== null)
  await writeNotes(handle, [...shown.map(({ sha }) => sha), ...tips], 'update')
}

/** Takes back what `noteApproved` has noted: the approval was refused. `commits` are those that it has named. */
export async function forgetApproved(
  { checkout }: StageTarget,
  shown: readonly OwnCommit[],
  commits: readonly string[],
): Promise<void> {
  await writeNotes(await open(checkout), [...shown.map(({ sha }) => sha), ...commits], 'delete')
}

/** Notes in the repository that these commits are approved and may be published with the base branch, or takes that back. */
async function writeNotes(
  handle: CheckoutHandle,
  commits: readonly string[],
  change: 'update' | 'delete',
): Promise<void> {
  if (!commits.length) return
  const list = ['rev-list', '--stdin', '--no-walk=unsorted', '--parents']
  const all = await must(handle, list, { input: commits.map(sha => `${sha}\n`).join('') })
  const lines = all
    .trim()
    .split('\n')
    .map(line => line.split(' '))
  // A reference stands for all commits before it, too, and each costs nearly a millisecond. So parents of others get none.
  const parentShas = new Set(lines.flatMap(([, ...parents]) => parents))
  const input = lines.flatMap(([sha = '']) =>
    parentShas.has(sha) ? [] : `${change} ${APPROVED}${sha} ${sha}\n`,
  )
  await must(handle, ['update-ref', '--stdin'], { input: input.join('') })
}
