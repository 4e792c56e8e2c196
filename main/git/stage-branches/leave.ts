// Keeps what was changed by hand in a stage's documents when the folder goes to another stage.

import { pad2 } from '../../../common/texts'
import { ensureNoConflicts } from '../checkout/must-be-idle'
import { changedFiles } from '../commands/changed-files'
import { type CheckoutHandle, git } from '../commands/git'
import { literalPaths } from '../commands/pathspec'
import { approved } from './approved'
import { commitTree } from './commit-tree'
import { filesThatMustWait } from './listeners'
import { branchName, branchOf, FALLBACK_PATTERN, joinParagraphs, patternOf, trailers } from './names'
import { pathsOf } from './paths'
import type { GitProject, StageTarget } from './records'

/** Ends the subjects of these commits, by which they are found again. */
const KEPT_BY_HAND = 'keep what was changed by hand'

/**
 * Called before the folder is switched from one stage's branch to another: commits what somebody has changed by hand in the
 * first stage's documents. The changes belong to that branch, and would else be missing when the documents are approved.
 * `currentBranch` is null when no branch is checked out.
 */
export async function keepDocuments(
  handle: CheckoutHandle,
  project: GitProject,
  currentBranch: string | null,
): Promise<void> {
  // Git may refuse the names that the user's pattern gives.
  const patterns = [await patternOf(), FALLBACK_PATTERN]
  // Only git can tell a stage's branch for certain, so it is asked about few stages. Where projects share a repository, the name may
  // go on with the end of the project's id.
  const candidates = project.stages.filter(stage =>
    patterns.some(pattern => currentBranch?.startsWith(branchName(pattern, stage))),
  )
  for (const stage of candidates) {
    if (approved(stage) || (await branchOf(handle, { project, stage })) !== currentBranch) continue
    await keepDocumentsOf(handle, { project, stage })
  }
}

/** Commits what somebody has changed by hand in the stage's documents. The folder has to be on its branch. */
export async function keepDocumentsOf(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
): Promise<void> {
  const paths = await pathsOf(handle, stage)
  const changed = paths.length ? await changedFiles(handle, paths) : []
  if (!changed.length) return

  // Files with conflict markers mustn't be committed.
  await ensureNoConflicts(handle)
  const leaveOut = await filesThatMustWait(
    handle.dir,
    changed.map(({ path }) => path),
  )
  const subject = `docs(stage-${pad2(stage.number)}): ${KEPT_BY_HAND}`
  await commitTree(handle, joinParagraphs(subject, trailers(project, stage)), { paths, leaveOut })
}

/** Those of these files whose last change since `commit` was committed by `keepDocuments`. */
export async function committedOnLeaving(
  handle: CheckoutHandle,
  commit: string,
  files: readonly string[],
): Promise<string[]> {
  const found: string[] = []
  for (const path of files) {
    const last = await git(handle, ['log', '-1', '--format=%s', `${commit}..HEAD`, ...literalPaths([path])])
    if (last.code === 0 && last.stdout.trim().endsWith(KEPT_BY_HAND)) found.push(path)
  }
  return found
}
