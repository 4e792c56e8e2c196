// Brings an approved stage to the approved base branch: the commit that its approval has named, and the approved files.

import { approvedTip } from '../checkout/approved-base'
import { fastForward } from '../checkout/base-branch'
import { beside } from '../checkout/spare-work-tree'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { record } from '../run-log'
import { approvedCommit, isToBeMerged, noteSeen } from './approved-commit'
import { bringToBase } from './bring'
import { codeOf } from './code'
import { absorbHistory } from './join-remote'
import { conflictRef, joinParagraphs, stageLabel, stageSubject, trailers } from './names'
import type { StageTarget } from './records'
import { resolutionOf } from './resolution'
import { type StageFile, writeAndCommit } from './write-and-commit'

/** What is merged of a stage. */
export interface ApprovedWork {
  /** The commit to merge. Without it, that is what the approval has named, as the services keep it. */
  commit?: string | null
  /** The approved files. They reach the base branch with this content, whatever the stage's branch has. */
  files?: readonly StageFile[]
  /** The digest of the approved code. Other code isn't merged. */
  code?: string | null
}

interface StageMerge extends ApprovedWork {
  branch: string
  base: string
  /** The run in whose log the merge is noted. Without one, it is noted nowhere. */
  runId?: string | null
}

/**
 * Brings an approved stage to the approved base branch, unless that has it already. Gives the commit that was merged, or null
 * when there was nothing to merge.
 */
export async function bringStage(
  handle: CheckoutHandle,
  target: StageTarget,
  { branch, base, commit: givenCommit, files = [], code, runId }: StageMerge,
): Promise<string | null> {
  const namedCommit = givenCommit ?? (await approvedCommit(handle, target, branch, base))
  const { local, remote } = await tipsOf(handle, branch)
  // The branch was merged and deleted.
  if (!namedCommit && !local && !remote) return null
  if (namedCommit) await noteSeen(handle, target, branch, namedCommit)

  const tip = await approvedTip(handle, base)
  // A commit that was given is known to be approved, also when clocks say that it is older than the stage's last merge.
  const options = givenCommit ? { isNamed: true } : {}
  const isWaiting = namedCommit && (await isToBeMerged(handle, target, namedCommit, tip, options))
  const work = isWaiting ? namedCommit : null
  if (work && code && (await codeOf(handle, target, work)) !== code) {
    throw new GitError(
      `${branch} isn’t what was approved anymore. Look at it, then retry to merge it as it is.`,
    )
  }

  const conflict = conflictRef(target, branch)
  const resolved = work && (await resolutionOf(handle, { mark: conflict, branch, base, commit: work, tip }))
  const source = resolved ?? work
  // Where the approved files aren't in the work as they were approved, they get a commit on top of it.
  const start = source ?? tip ?? localRef(base)
  const commit = (await hasFiles(handle, start, files)) ? source : await writeOn(handle, target, start, files)
  if (!commit) return null

  try {
    const paragraphs = mergeMessage(target, branch, base)
    const merge = await bringToBase(handle, target, { commit, branch, base, paragraphs, again: 'retry' })
    if (await sha(handle, conflict)) await must(handle, ['update-ref', '-d', conflict])
    await record(runId, { action: 'merge', branch, base, sha: merge })
  } catch (error) {
    // Remembers where the branch was: commits after that resolve the conflict. Without all that was approved, they
    // would leave some out.
    if (error instanceof GitError && error.isConflict) {
      if (!(await sha(handle, localRef(branch)))) await must(handle, ['branch', '--quiet', branch, commit])
      await moveBranch(handle, branch, commit)
      await must(handle, ['update-ref', conflict, localRef(branch)])
    }
    throw error
  }
  // The merge was made again without what nobody has approved. The branch goes on from there, and still has that.
  if (resolved && !(await isAncestor(handle, resolved, localRef(branch)))) {
    await absorbHistory(handle, branch, { theirs: resolved })
  }
  if (commit !== source) await moveBranch(handle, branch, commit)
  return commit
}

/** Whether a commit has these files with the same content. */
async function hasFiles(
  handle: CheckoutHandle,
  commit: string,
  files: readonly StageFile[],
): Promise<boolean> {
  const comparisons = files.map(async ({ path, content }) => {
    const { code, stdout } = await git(handle, ['cat-file', 'blob', `${commit}:${path}`])
    return content === null ? code !== 0 : code === 0 && stdout === content
  })
  return (await Promise.all(comparisons)).every(Boolean)
}

/** Makes a commit on top of another one that has the approved files. */
const writeOn = (
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  start: string,
  files: readonly StageFile[],
): Promise<string | null> => {
  const text = joinParagraphs(`${stageSubject(stage)} as approved`, trailers(project, stage))
  return beside(handle, start, place => writeAndCommit(place, text, files))
}

/** Moves the stage's branch forward to what is merged, unless somebody has gone on there. */
async function moveBranch(handle: CheckoutHandle, branch: string, commit: string): Promise<void> {
  if (!(await isAncestor(handle, localRef(branch), commit))) return
  // Fails where the branch is checked out in another work tree: it has the files after the next round, then.
  await fastForward(handle, branch, commit).catch(() => {})
}

function mergeMessage({ project, stage }: StageTarget, branch: string, base: string): string[] {
  const approvedOn = stage.gate.approvedAt ? ` on ${stage.gate.approvedAt.slice(0, 10)}` : ''
  return [
    `Merge stage ${stageLabel(stage)} into ${base}`,
    `Stage ${stageLabel(stage)} was approved in Plovin Arbenza${approvedOn}; ${branch} carries its work.`,
    trailers(project, stage),
  ]
}
