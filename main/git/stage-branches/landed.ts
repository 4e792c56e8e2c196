// Finds out whether a commit's work has reached another branch, mostly the approved base branch. Git alone can't tell: pull
// requests may squash or rebase commits, branches may be made anew, and somebody may have tried the work out there and taken
// it off again.

import { mergedTips } from '../checkout/merged-tips'
import { beforeAmending } from '../commands/amended'
import type { BranchTips } from '../commands/branch-tips'
import { type CheckoutHandle, git, must } from '../commands/git'
import { isAncestor } from '../commands/is-ancestor'
import { leftOutIn } from '../commands/keep-commits'
import { sha } from '../commands/sha'
import { MARKS_AGENT, ownCommits } from '../commands/whose-commits'
import type { PhaseTarget } from '../phase-branches/records'
import { approved } from './approved'
import { stageMarks } from './names'
import type { StageTarget } from './records'

/** Whose commits are looked for: those of a stage, or of one of its phases. */
export type MarkOwner = Pick<StageTarget, 'project' | 'stage'> & Partial<Pick<PhaseTarget, 'phase'>>

/**
 * "merged": it is there with all its commits, maybe as copies of them. "replaced": a later merge of the same stage took its
 * place; somebody may have tried it out there before. "tried": it was there before any approval, and may have been taken off again.
 */
type Landing = 'merged' | 'replaced' | 'tried'

/** How the work that ends with `commit` stands on the branch that ends with `tip`. Null: it isn't there. */
export async function landed(
  handle: CheckoutHandle,
  owner: MarkOwner,
  commit: string,
  tip: string,
): Promise<Landing | null> {
  // An approval's merge names what it has brought, also when a pull request has squashed it.
  const commitsSince = await markedCommits(handle, owner, `${commit}..${tip}`)
  for (const merged of commitsSince.flatMap(broughtBy)) {
    if (await isAncestor(handle, commit, merged)) return 'merged'
  }
  if (await isAncestor(handle, commit, tip)) {
    const first = await firstOwnCommit(handle, owner, commit)
    if (!first) return 'merged'
    return (await isReplaced(handle, owner, { commit, before: `${first}^` }, commitsSince))
      ? 'replaced'
      : 'tried'
  }
  if (!commitsSince.length) return null

  // A commit that is neither a merge nor a squash may be a copy of one of the branch's, as after a rebase.
  if (!commitsSince.every(isApproval) && (await isRebased(handle, commit, tip))) return 'merged'
  return (await isReplaced(handle, owner, { commit, before: tip }, commitsSince)) ? 'replaced' : null
}

/** Whether one of these later commits is the merge of other work, with which this one, from `before` to `commit`, doesn't go on. */
async function isReplaced(
  handle: CheckoutHandle,
  owner: MarkOwner,
  { commit, before }: { commit: string; before: string },
  commitsSince: readonly MarkedCommit[],
): Promise<boolean> {
  const merges = commitsSince.filter(({ parents }) => parents.length > 1)
  if (!merges.length) return false
  const work = await markedCommits(handle, owner, commit, '--not', before)
  // The services count a stage's runs, so this holds whatever the computers' clocks say.
  if (lastRun(work) > lastRun(commitsSince)) return false
  // A merge may have brought the work as it was before somebody amended it.
  const versions = [commit, ...(await beforeAmending(handle, commit))]
  for (const merge of merges) {
    if (!(await haveOneOf(handle, versions, broughtBy(merge)))) return true
  }
  return false
}

const lastRun = (commits: readonly MarkedCommit[]) => Math.max(0, ...commits.map(({ run }) => run))

/** Whether one of the commits is in the history that ends with one of the tips. */
async function haveOneOf(
  handle: CheckoutHandle,
  tips: readonly string[],
  commits: readonly string[],
): Promise<boolean> {
  for (const tip of tips) {
    for (const commit of commits) {
      if (await isAncestor(handle, commit, tip)) return true
    }
  }
  return false
}

/** The last commits of all that approvals have brought in this range. */
export const approvedIn = async (
  handle: CheckoutHandle,
  owner: MarkOwner,
  range: string,
): Promise<string[]> => (await markedCommits(handle, owner, range)).flatMap(broughtBy)

/**
 * The first commit that the stage or phase has made for the work that ends with `commit`. What these `approvedTips` have doesn't
 * count. Null: since its last approval, it has made none.
 */
export async function firstOwnCommit(
  handle: CheckoutHandle,
  owner: MarkOwner,
  commit: string,
  approvedTips: readonly string[] = [],
): Promise<string | null> {
  const merged = ['--ignore-missing', '--not', ...approvedTips, ...approvedWithOthers(owner)]
  // What had a conflict, and was merged by somebody themselves then, counts as approved as they have merged it.
  merged.push('--glob=refs/plovin/conflict/*')
  // An earlier round's work may be in the branch's history, and nothing of it in its files.
  merged.push(...(await leftOutIn(handle, commit)))
  const commits = await markedCommits(handle, owner, commit, ...merged)
  const lastApproval = commits.findIndex(isApproval)
  const own = lastApproval < 0 ? commits : commits.slice(0, lastApproval)
  // A fix that was copied to the base branch comes to the stage's branch from there. Copies are made in the agents' name.
  return own.findLast(({ committer }) => committer !== MARKS_AGENT.GIT_COMMITTER_EMAIL)?.sha ?? null
}

/**
 * The commits that approvals of other stages have named: all below them is approved. An earlier iteration's phases are there
 * with the same numbers, and pull requests that have merged them leave no mark.
 */
function approvedWithOthers({ project, stage, phase }: MarkOwner): string[] {
  // A stage's own approvals always leave theirs.
  if (!phase) return []
  return project.stages
    .filter(other => other.number !== stage.number && approved(other))
    .flatMap(({ gate }) => gate.commits ?? [])
}

/**
 * Like `landed`, for a branch on the remote. When it has nothing but people's own commits, they are never "replaced":
 * somebody may have pushed them long after they had made them.
 */
export async function remoteLandingOf(
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  ref: string,
  tip: string,
): Promise<Landing | null> {
  const landing = await landed(handle, target, ref, tip)
  return landing === 'replaced' && (await isOnlyOwnWork(handle, [ref], tip)) ? null : landing
}

/** Whether people have made all commits themselves that these have ahead of `tip`. Merges bring no work of their own. */
async function isOnlyOwnWork(
  handle: CheckoutHandle,
  commits: readonly string[],
  tip: string,
): Promise<boolean> {
  const range = [...commits, '--not', tip]
  const own = (await ownCommits(handle, range)).map(({ sha }) => sha)
  const all = (await must(handle, ['rev-list', '--no-merges', ...range, '--'])).split('\n').filter(Boolean)
  return own.length > 0 && all.every(commit => own.includes(commit))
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
  tip: string,
): Promise<boolean> {
  const isDone = (landing: Landing | null) => landing === 'merged' || landing === 'replaced'
  if (local && !isDone(await landed(handle, target, local, tip))) return false
  return !remote || remote === local || isDone(await remoteLandingOf(handle, target, remote, tip))
}

/** Whether an approval of the stage has ever been merged into the branch that ends with `tip`. */
export const wasMerged = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  tip: string,
): Promise<boolean> => (await markedCommits(handle, target, tip)).some(isApproval)

/**
 * Whether the stage was merged, and its branch now has nothing but commits that somebody has added since. They weren't
 * approved, and wait for the next approval.
 */
export const hasOnlyLateWork = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  { local, remote }: Pick<BranchTips, 'local' | 'remote'>,
  tip: string,
): Promise<boolean> =>
  (await wasMerged(handle, target, tip)) &&
  isOnlyOwnWork(
    handle,
    [local, remote].filter(commit => commit !== null),
    tip,
  )

/** Whether the range has commits that name this stage in their message. */
export const hasMarkedCommits = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  range: string,
): Promise<boolean> => (await markedCommits(handle, target, range)).length > 0

interface MarkedCommit {
  sha: string
  /** The number of the stage's run that has made it. 0: its message names none. */
  run: number
  /** The committer's address. */
  committer: string
  parents: string[]
  /**
   * The last commits of the branches that it has merged, as its message names them. A squash names those of all its
   * merges.
   */
  tips: string[]
}

/** The last commits of what an approval's merge has brought. */
const broughtBy = ({ parents, tips }: MarkedCommit) => [...parents.slice(1), ...tips]

/** Whether the commit is the merge of an approval, or a squash that has one in it. */
const isApproval = ({ parents, tips }: MarkedCommit) => parents.length > 1 || tips.length > 0

/** The commits of the range that name this stage, or this phase, in their message. The newest first. */
async function markedCommits(
  handle: CheckoutHandle,
  { project, stage, phase }: MarkOwner,
  ...range: string[]
): Promise<MarkedCommit[]> {
  const marks = [...stageMarks(project, stage), ...(phase ? [`Plovin-Phase: ${phase.number} · `] : [])]
  const greps = marks.map(mark => `--grep=${mark}`)
  const format = '--format=%H %ce %P%n%B'
  const search = ['log', '-z', format, '--fixed-strings', '--all-match', ...greps, ...range, '--']
  const commits = (await git(handle, search)).stdout.split('\0').filter(Boolean)
  return commits.flatMap(commit => {
    const [head = ''] = commit.split('\n', 1)
    const [sha = '', committer = '', ...parents] = head.split(' ')
    const run = Number(/^Plovin-Run: (\d+)$/m.exec(commit)?.[1] ?? 0)
    const tips = mergedTips(commit)
    // What the stage's phases have made has its own approvals. Only a squash may have both in one.
    if (!phase && !tips.length && /^Plovin-Phase: /m.test(commit)) return []
    return { sha, run, committer, parents: parents.filter(Boolean), tips }
  })
}
