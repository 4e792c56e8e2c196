// Finds out whether a branch's work has reached the base branch. Git alone can't tell: pull requests may squash or
// rebase commits, branches may be made anew, and merges may be reverted.

import { mergedTips } from '../checkout/merged-tips'
import { isOnlyOwnWork } from '../checkout/not-approved'
import type { BranchTips } from '../commands/branch-tips'
import { askGit, type CheckoutHandle, git, must } from '../commands/git'
import { isAncestor } from '../commands/is-ancestor'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { MARKS_AGENT } from '../commands/whose-commits'
import type { PhaseTarget } from '../phase-branches/records'
import { approved } from './approved'
import { stageMarks } from './names'
import type { StageTarget } from './records'

type Landing = 'merged' | 'replaced'

/**
 * Whether the work of a stage's branch has reached the base branch. "merged": with all its commits, maybe as copies of
 * them. "replaced": a later merge of the same stage took its place. Null: neither. `side` chooses the local or the
 * remote base branch.
 */
export async function landed(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  ref: string,
  base: string,
  side = localRef,
): Promise<Landing | null> {
  const target = side(base)
  if (await isAncestor(handle, ref, target)) return 'merged'

  // The stage's commits on the base branch that the branch lacks. Squashed ones name the tips that were merged.
  const stageCommits = await markedCommits(handle, { project, stage }, `${ref}..${target}`)
  if (!stageCommits.length) return null
  for (const tip of stageCommits.flatMap(({ tips }) => tips)) {
    if (tip === ref || (await isAncestor(handle, ref, tip))) return 'merged'
  }
  // A commit that is neither a merge nor a squash may be a copy of one of the branch's, as after a rebase.
  const hasPlainCommit = stageCommits.some(({ parents, tips }) => parents.length < 2 && !tips.length)
  if (hasPlainCommit && (await isRebased(handle, ref, target))) return 'merged'

  const merges = stageCommits.filter(({ parents }) => parents.length > 1)
  const [newest] = merges
  if (!newest) return null
  // Only a merge that came after the branch's last commit can have taken its place.
  const tipTime = await git(handle, ['log', '-1', '--format=%ct', ref])
  if (tipTime.code !== 0 || merges.every(({ time }) => time < Number(tipTime.stdout))) return null
  for (const commit of stage.gate.commits ?? []) {
    const isOnBranch = await isAncestor(handle, commit, ref)
    if (isOnBranch && (await isContinuation(handle, commit, newest, target))) return null
  }
  return 'replaced'
}

/**
 * Whether an approved commit goes on from what the merge has brought, and is still to be merged. A colleague's computer
 * merges only what was pushed by then.
 */
async function isContinuation(
  handle: CheckoutHandle,
  commit: string,
  { parents: [baseBefore = '', merged = ''] }: MarkedCommit,
  target: string,
): Promise<boolean> {
  if (await isAncestor(handle, commit, target)) return false
  const common = await askGit(handle, ['merge-base', commit, merged])
  return common !== null && !(await isAncestor(handle, common.trim(), baseBefore))
}

/**
 * Like `landed`, for the branch on the remote. When it has nothing but people's own commits, they are never
 * "replaced": somebody may have pushed them long after they had made them.
 */
export async function remoteLandingOf(
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  ref: string,
  base: string,
): Promise<Landing | null> {
  const landing = await landed(handle, target, ref, base)
  if (landing === 'replaced' && (await isOnlyOwnWork(handle, target, [ref], base))) return null
  return landing
}

/**
 * Whether the target has a copy of each commit with the same change, as after a pull request that was merged by
 * rebasing.
 */
async function isRebased(handle: CheckoutHandle, ref: string, target: string): Promise<boolean> {
  // `git cherry` only compares with the target's commits since the two parted. So commits that it misses ("+") are
  // looked for again from an earlier tip, until all are found or the tip itself has no copy.
  const missing = new Set<string>()
  for (let tip = await sha(handle, ref); tip; tip = [...missing].at(-1) ?? null) {
    const { stdout } = await git(handle, ['cherry', target, tip])
    const compared = stdout.split('\n').filter(Boolean)
    if (!compared.length || compared.includes(`+ ${tip}`)) return false
    for (const line of compared) {
      if (line.startsWith('+')) missing.add(line.slice(2))
      else missing.delete(line.slice(2))
    }
  }
  return true
}

/** Whether nothing of a branch is left to merge, neither here nor on the remote. */
export async function isSettled(
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  { local, remote }: Pick<BranchTips, 'local' | 'remote'>,
  base: string,
): Promise<boolean> {
  if (local && !(await landed(handle, target, local, base))) return false
  return !remote || remote === local || !!(await remoteLandingOf(handle, target, remote, base))
}

/** Whether the stage was merged into the base branch at some time, also when its branch is gone. */
export const wasMerged = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  base: string,
): Promise<boolean> => (await markedCommits(handle, target, localRef(base))).some(isApproval)

/** Whether the commit is the merge of an approval, or a squash that has one in it. */
const isApproval = ({ parents, tips }: MarkedCommit) => parents.length > 1 || tips.length > 0

/**
 * Finds reverts of the stage's work on the base branch, the newest first. Somebody may merge a stage's branch to try it
 * out and then revert that, and for git the work then counts as merged. Reverts that were made after the approval stay,
 * and so do those of a fix that was copied there.
 */
export async function revertsOf(
  handle: CheckoutHandle,
  owner: MarkOwner,
  tip: string,
  base: string,
): Promise<string[]> {
  const target = localRef(base)
  const approvedAt = approved(owner.stage) && owner.stage.gate.approvedAt
  const search = [
    'log',
    '-z',
    '--grep=^This reverts commit ',
    ...(approvedAt ? [`--before=${approvedAt}`] : []),
  ]
  const log = await must(handle, [...search, '--format=%H%n%b', `${tip}..${target}`, '--'])
  const matches = log.matchAll(/(?:^|\0)(\w+)\n[^\0]*?^This reverts commit (\w+)/gm)
  /** The reverted commit of each revert. */
  const revertedBy = new Map([...matches].map(([, revert = '', reverted = '']) => [revert, reverted]))
  const revertedCommits = new Set(revertedBy.values())

  const effectiveReverts: string[] = []
  for (const [revert, reverted] of revertedBy) {
    // This revert was reverted itself.
    if (revertedCommits.has(revert)) continue
    const original = originalOf(reverted, revertedBy)
    if (await isWorkOfStage(handle, owner, { commit: original, tip, target })) effectiveReverts.push(revert)
  }
  return effectiveReverts
}

/** A second trial may have begun by reverting the first one's revert. Goes back to the commit that was reverted first. */
function originalOf(reverted: string, revertedBy: ReadonlyMap<string, string>): string {
  const twoBefore = (commit: string) => revertedBy.get(revertedBy.get(commit) ?? '')
  let original = reverted
  for (let earlier = twoBefore(reverted); earlier; earlier = twoBefore(earlier)) original = earlier
  return original
}

/**
 * Whether a reverted commit had brought work of the stage's branch `tip` to the base branch `target` before it was
 * approved.
 */
async function isWorkOfStage(
  handle: CheckoutHandle,
  owner: MarkOwner,
  { commit, tip, target }: { commit: string; tip: string; target: string },
): Promise<boolean> {
  // After a rebase or a squash, the commit that the revert names may not exist.
  if (!(await sha(handle, commit))) return false
  // The branch must have some of what the commit brought, be it by way of a branch of the user's own.
  const common = await askGit(handle, ['merge-base', commit, tip])
  if (!common || (await isAncestor(handle, common.trim(), `${commit}^`))) return false
  // A fix that was copied to the base branch comes to the stage's branch from there. Copies are made in the agents' name.
  const search = ['rev-list', '--no-walk', '--no-merges', `--committer=${MARKS_AGENT.GIT_COMMITTER_EMAIL}`]
  if (await must(handle, [...search, commit, '--'])) return false
  if (!(await markedCommits(handle, owner, `${commit}^..${commit}`)).length) return false
  const commitsSince = await markedCommits(handle, owner, `${commit}^..${target}`)
  return !commitsSince.some(isApproval)
}

/**
 * Whether the stage was merged, and its branch now has nothing but commits that somebody has added since. They weren't
 * approved, and wait for the next approval.
 */
export const hasOnlyLateWork = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  { local, remote }: Pick<BranchTips, 'local' | 'remote'>,
  base: string,
): Promise<boolean> =>
  (await wasMerged(handle, target, base)) &&
  isOnlyOwnWork(
    handle,
    target,
    [local, remote].filter(tip => tip !== null),
    base,
  )

/** Whether the range has commits that name this stage in their message. */
export const hasMarkedCommits = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  range: string,
): Promise<boolean> => (await markedCommits(handle, target, range)).length > 0

interface MarkedCommit {
  /** In seconds, as git counts. */
  time: number
  parents: string[]
  /**
   * The last commits of the branches that it has merged, as its message names them. A squash names those of all its
   * merges.
   */
  tips: string[]
}

/** Whose commits are looked for: those of a stage, or of one of its phases. */
type MarkOwner = Pick<StageTarget, 'project' | 'stage'> & Partial<Pick<PhaseTarget, 'phase'>>

/** The commits of the range that name this stage, or this phase, in their message. The newest first. */
async function markedCommits(
  handle: CheckoutHandle,
  { project, stage, phase }: MarkOwner,
  range: string,
): Promise<MarkedCommit[]> {
  const marks = [...stageMarks(project, stage), ...(phase ? [`Plovin-Phase: ${phase.number} · `] : [])]
  const greps = marks.map(mark => `--grep=${mark}`)
  const search = ['log', '-z', '--format=%ct %P%n%B', '--fixed-strings', '--all-match', ...greps, range]
  const commits = (await git(handle, search)).stdout.split('\0').filter(Boolean)
  return commits.map(commit => {
    const [head = ''] = commit.split('\n', 1)
    const [time, ...parents] = head.split(' ')
    return { time: Number(time), parents, tips: mergedTips(commit) }
  })
}
