import { mergedTips } from '../checkout/merged-tips'
import { isOnlyOwnWork } from '../checkout/not-approved'
import type { BranchTips } from '../commands/branch-tips'
import { askGit, type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { isAncestor } from '../commands/is-ancestor'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { MARKS_AGENT } from '../commands/whose-commits'
import type { PhaseTarget } from '../phase-branches/records'
import { isApproved } from './approved'
import { stageMarks } from './names'
import type { StageTarget } from './records'

type Landing = 'merged' | 'replaced'

/**
 * Whether a stage branch's work has reached the base branch: "merged" with all its commits, be it under other ids, "replaced"
 * when a later merge of the same stage took its place.
 */
export async function landingOf(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  ref: string,
  base: string,
  side = localRef,
): Promise<Landing | null> {
  const target = side(base)
  if (await isAncestor(handle, ref, target)) return 'merged'
  const found = await markedCommits(handle, { project, stage }, `${ref}..${target}`)
  if (!found.length) return null
  for (const tip of found.flatMap(({ tips }) => tips)) {
    if (tip === ref || (await isAncestor(handle, ref, tip))) return 'merged'
  }
  if (
    found.some(({ parents, tips }) => parents.length < 2 && !tips.length) &&
    (await isRebased(handle, ref, target))
  ) {
    return 'merged'
  }
  const merges = found.filter(({ parents }) => parents.length > 1)
  const [newest] = merges
  if (!newest) return null
  const tip = await git(handle, ['log', '-1', '--format=%ct', ref])
  if (tip.code !== 0 || merges.every(({ time }) => time < Number(tip.stdout))) return null
  for (const commit of stage.gate.commits ?? []) {
    if ((await isAncestor(handle, commit, ref)) && (await isContinuation(handle, commit, newest, target))) {
      return null
    }
  }
  return 'replaced'
}

/** A colleague's computer merges of an approval what was pushed by then. The rest is no earlier version, unless all was made anew for that. */
async function isContinuation(
  handle: CheckoutHandle,
  commit: string,
  { parents: [before = '', merged = ''] }: MarkedCommit,
  target: string,
): Promise<boolean> {
  if (await isAncestor(handle, commit, target)) return false
  const common = await askGit(handle, ['merge-base', commit, merged])
  return common !== null && !(await isAncestor(handle, common.trim(), before))
}

/**
 * The same of the remote's branch. What somebody alone has added there is no earlier version of anything, however long they had it before
 * they pushed it.
 */
export async function remoteLandingOf(
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  ref: string,
  base: string,
): Promise<Landing | null> {
  const found = await landingOf(handle, target, ref, base)
  return found === 'replaced' && (await isOnlyOwnWork(handle, target, [ref], base)) ? null : found
}

/** A pull request may have brought each commit as a new one with the same change. */
async function isRebased(handle: CheckoutHandle, ref: string, target: string): Promise<boolean> {
  // Git compares with what came to the target since the two parted. What an earlier one brought is found from its own commits.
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
  if (local && !(await landingOf(handle, target, local, base))) return false
  return !remote || remote === local || !!(await remoteLandingOf(handle, target, remote, base))
}

/** The stage's branch may be gone since its merge: what lies in the folder is the user's own. */
export const wasMerged = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  base: string,
): Promise<boolean> => (await markedCommits(handle, target, localRef(base))).some(isApproval)

const isApproval = ({ parents, tips }: MarkedCommit) => parents.length > 1 || tips.length > 0

/**
 * Whoever merges a stage's branch to try it out may take that back with "git revert", and for git it stays merged for good. Gives those
 * commits, the newest first. What they take back once it was approved is to stay away, and so is a copy, as of a fix that has landed.
 */
export async function revertsOf(
  handle: CheckoutHandle,
  of: MarkOwner,
  tip: string,
  base: string,
): Promise<string[]> {
  const target = localRef(base)
  const before = isApproved(of.stage) && of.stage.gate.approvedAt
  const search = ['log', '-z', '--grep=^This reverts commit ', ...(before ? [`--before=${before}`] : [])]
  const log = await gitOrThrow(handle, [...search, '--format=%H%n%b', `${tip}..${target}`, '--'])
  const matches = log.matchAll(/(?:^|\0)(\w+)\n[^\0]*?^This reverts commit (\w+)/gm)
  const reverts = new Map([...matches].map(([, revert = '', reverted = '']) => [revert, reverted]))
  const again = new Set(reverts.values())
  const beforeTwo = (commit: string) => reverts.get(reverts.get(commit) ?? '')
  const found: string[] = []
  for (const [revert, last] of reverts) {
    if (again.has(revert)) continue
    // A second trial may have begun with a revert of the first one's revert.
    let reverted = last
    for (let first = beforeTwo(last); first; first = beforeTwo(first)) reverted = first
    // After a rebase or a squash, what it names may be nowhere.
    if (!(await sha(handle, reverted))) continue
    // They may have merged it by way of a branch of their own.
    const common = await askGit(handle, ['merge-base', reverted, tip])
    if (!common || (await isAncestor(handle, common.trim(), `${reverted}^`))) continue
    // A landed fix is the application's copy, and comes to the stage's branch with the base branch.
    const copies = ['rev-list', '--no-walk', '--no-merges', `--committer=${MARKS_AGENT.GIT_COMMITTER_EMAIL}`]
    if (await gitOrThrow(handle, [...copies, reverted, '--'])) continue
    const isWork = (await markedCommits(handle, of, `${reverted}^..${reverted}`)).length > 0
    if (isWork && !(await markedCommits(handle, of, `${reverted}^..${target}`)).some(isApproval)) {
      found.push(revert)
    }
  }
  return found
}

/** What somebody has added to a stage's branch since that was merged wasn't approved with it: it waits for the next approval. */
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

/** Whether any of the commits says that it is this stage's. */
export const hasMarkedCommits = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  range: string,
): Promise<boolean> => (await markedCommits(handle, target, range)).length > 0

interface MarkedCommit {
  time: number
  parents: string[]
  /** What the stages' branches ended with that it merged. A squash has the words of all its merges. */
  tips: string[]
}

type MarkOwner = Pick<StageTarget, 'project' | 'stage'> & Partial<Pick<PhaseTarget, 'phase'>>

/** The commits that say that they are this stage's, or this phase's. */
async function markedCommits(
  handle: CheckoutHandle,
  { project, stage, phase }: MarkOwner,
  range: string,
): Promise<MarkedCommit[]> {
  const words = [...stageMarks(project, stage), ...(phase ? [`Plovin-Phase: ${phase.number} · `] : [])]
  const marks = words.map(mark => `--grep=${mark}`)
  const search = ['log', '-z', '--format=%ct %P%n%B', '--fixed-strings', '--all-match', ...marks, range]
  const commits = (await git(handle, search)).stdout.split('\0').filter(Boolean)
  return commits.map(commit => {
    const [head = ''] = commit.split('\n', 1)
    const [time, ...parents] = head.split(' ')
    return { time: Number(time), parents, tips: mergedTips(commit) }
  })
}
