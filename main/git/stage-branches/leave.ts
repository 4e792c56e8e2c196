import { pad2 } from '../../../common/texts'
import { ensureNoConflicts } from '../checkout/must-be-idle'
import { changedFiles } from '../commands/changed-files'
import { type CheckoutHandle, git } from '../commands/git'
import { literalPaths } from '../commands/pathspec'
import { isApproved } from './approved'
import { commitTree } from './commit-tree'
import { filesThatMustWait } from './listeners'
import { branchName, branchOf, joinParagraphs, patternOf, trailers } from './names'
import { pathsOf } from './paths'
import type { GitProject } from './records'

const KEPT = 'keep what was changed by hand'

/**
 * Before the folder leaves a stage's branch for another stage: what somebody has changed by hand in the stage's documents is
 * committed there. They fit no other branch, and whoever approves them later would do so without the changes.
 */
export async function keepDocuments(
  handle: CheckoutHandle,
  project: GitProject,
  current: string | null,
): Promise<void> {
  const pattern = await patternOf()
  const named = project.stages.filter(stage => current?.startsWith(branchName(pattern, stage)))
  for (const stage of named) {
    if (isApproved(stage) || (await branchOf(handle, { project, stage })) !== current) continue
    const paths = await pathsOf(handle, stage)
    const changed = paths.length ? await changedFiles(handle, paths) : []
    if (!changed.length) return
    // Half-resolved conflicts aren't what anybody has written.
    await ensureNoConflicts(handle)
    const leaveOut = await filesThatMustWait(
      handle.dir,
      changed.map(({ path }) => path),
    )
    const subject = `docs(stage-${pad2(stage.number)}): ${KEPT}`
    await commitTree(handle, joinParagraphs(subject, trailers(project, stage)), { paths, leaveOut })
  }
}

/** Those of these files that were last committed like this, and after that commit. */
export async function committedOnLeaving(
  handle: CheckoutHandle,
  commit: string,
  files: readonly string[],
): Promise<string[]> {
  const kept: string[] = []
  for (const path of files) {
    const last = await git(handle, ['log', '-1', '--format=%s', `${commit}..HEAD`, ...literalPaths([path])])
    if (last.code === 0 && last.stdout.trim().endsWith(KEPT)) kept.push(path)
  }
  return kept
}
