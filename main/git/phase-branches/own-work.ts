// Finds the commits that people have made themselves on the branch of a stage or phase. The folder may have been
// switched to that branch without their noticing, and an approval would publish the commits. So they are shown with it,
// and approved by name.

import { join } from 'node:path'
import type { OwnCommit } from '../../../common/own-work'
import { makes } from '../../../common/stage-kinds'
import { approvedTip } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { RECORD_SUBJECT } from '../checkout/merged-tips'
import { open } from '../checkout/open'
import { lockedGit } from '../checkout/queue'
import { tipsOf } from '../commands/branch-tips'
import { differing } from '../commands/differing'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { mergeBase } from '../commands/merge-base'
import { localRef } from '../commands/refs'
import { type Commit, ownCommits } from '../commands/whose-commits'
import { exists } from '../exists'
import { approved } from '../stage-branches/approved'
import { nameCommit } from '../stage-branches/name-commit'
import type { GitProject, StageTarget } from '../stage-branches/records'
import { branchOfWork } from './names'
import type { PhaseTarget } from './records'

/** Approving a deployment merges nothing, so there are no commits to show with it. */
const hasNoMerge = ({ stage }: StageTarget) => makes(stage.kind, 'deployment')

/** Short, since whoever approves is waiting. Offline, the last fetch has to do. */
const FETCH_TIMEOUT_MS = 5000

/** The branch that the next approval merges. */
export const branchToApprove = async (target: StageTarget | PhaseTarget): Promise<string> =>
  branchOfWork(await open(target.checkout), target)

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
    { withUnnamed: true },
  )
}

/** People's own commits that an approval would publish with a branch that ends here and on the remote with these `tips`. */
async function ownWorkUpTo(
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  tips: readonly string[],
  { withUnnamed = false } = {},
): Promise<OwnCommit[]> {
  const [tip] = tips
  if (!tip) return []
  const base = await resolveBase(handle, project.facts.branch)
  const approvedBase = await approvedTip(handle, base)
  const approvedCommits = approvedBase ? [approvedBase] : []
  // Where the branch has left the user's base branch, which may have commits that nobody has approved.
  const start = await mergeBase(handle, tip, localRef(base))

  // This stage's own work is what is being approved. The branch may have begun with that of others, which somebody had merged
  // to try it out.
  const otherStages = project.stages.filter(({ number }) => number !== stage.number)
  const isDraft = isDraftOf({ ...project, stages: otherStages })
  const sinceStart = [...tips, '--not', ...approvedCommits, ...(start ? [start] : [])]
  const madeOnBranch = await ownCommits(handle, sinceStart, { approvedBase, isDraft, withUnnamed })
  const onBranch = await withoutTakenBack(handle, madeOnBranch, start, tip)

  const isStartApproved = !start || (approvedBase !== null && (await isAncestor(handle, start, approvedBase)))
  if (isStartApproved) return onBranch
  const begunWith = await ownCommits(handle, [start, '--not', ...approvedCommits], {
    originalsIn: approvedBase,
    approvedBase,
    // An agent's own commits name no project. There, they can only come from the branch of another stage.
    isDraft: commit => !commit.project || isDraft(commit),
  })
  return [...onBranch, ...begunWith]
}

/**
 * Leaves out of `files`, which somebody may have saved while an agent worked, those that are by now as they were when the
 * branch began.
 */
async function withoutTakenBack(
  handle: CheckoutHandle,
  commits: OwnCommit[],
  start: string | null,
  tip: string,
): Promise<OwnCommit[]> {
  if (!start || !commits.some(({ files }) => files)) return commits
  const changed = new Set(await differing(handle, start, tip))
  return commits.flatMap(commit => {
    if (!commit.files) return commit
    const files = commit.files.filter(path => changed.has(path))
    return files.length ? { ...commit, files } : []
  })
}

/**
 * Tells whether a commit belongs to a stage that isn't approved. Stages of other projects count as not approved. A commit with
 * `RECORD_SUBJECT` only notes what was merged, and is no stage's work. A `stage` of 0 stands for a commit that an
 * agent has made itself.
 */
function isDraftOf({ id, stages }: Pick<GitProject, 'id' | 'stages'>): (commit: Commit) => boolean {
  const unapproved = stages.filter(stage => !approved(stage)).map(({ number }) => number)
  return ({ project, stage, subject }) =>
    stage > 0 && (project !== id || unapproved.includes(stage)) && subject !== RECORD_SUBJECT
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
    return commits
  }
  return lockedGit(target.checkout, work, { by: target })
}
