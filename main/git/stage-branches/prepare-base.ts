// Makes sure, before a stage begins, that the base branch has the approved work of all earlier stages, whoever has
// approved them and on whichever computer.

import { updateProject } from '../../session'
import { resolveBase, syncBase } from '../checkout/base-branch'
import { mergeHere, revertHere } from '../checkout/merge-here'
import { pushBase } from '../checkout/publish-base'
import { goTo, switchTo } from '../checkout/switch-to'
import { type BranchTips, branchTips } from '../commands/branch-tips'
import { changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { push } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { validBranch } from '../commands/valid-branch'
import { why } from '../commands/why'
import { approved, isReadOnly } from './approved'
import { withNewestProject } from './as-it-is-now'
import { commitTree, isBelow } from './commit-tree'
import { mergeRemoteBranch } from './join-remote'
import { hasOnlyLateWork, isSettled, revertsOf, wasMerged } from './landed'
import { leaveOwnWork, mergeInto } from './merge-into'
import { branchOf, joinParagraphs, stageSubject, trailers } from './names'
import { note } from './notes'
import { pathsOf } from './paths'
import type { StageTarget } from './records'
import { announce } from './state'

/** `workIs` tells where the stage's work is: on its local branch, only on the remote's, or uncommitted in the folder. */
type UnmergedStage = { target: StageTarget; branch: string; workIs: 'local' | 'remote' | 'uncommitted' }

/**
 * Updates the base branch from the remote, merges approved stages that it lacks, and pushes it. `warning` tells
 * the user what was left out or couldn't be pushed, or that the branch has another name now. Null: nothing of that. Throws when an earlier stage can't be merged.
 */
export async function prepareBase(
  handle: CheckoutHandle,
  { project, stage, checkout }: StageTarget,
  /** Where the branch ends that the project names as its base. */
  tips?: BranchTips,
): Promise<{ base: string; warning: string | null }> {
  const wantedBase = project.facts.branch
  // The branch ends with the same commit here and on the remote, so nothing has to be brought from there.
  const isLevel = !!tips?.local && tips.local === tips.remote && (await validBranch(handle, wantedBase))
  const base = isLevel ? wantedBase : await resolveBase(handle, wantedBase)
  if (!isLevel) {
    await syncBase(handle, base).catch(() => {})
    if (!(await hasRef(handle, localRef(base)))) await beginBase(handle, base, project.id)
  }

  const earlier = project.stages
    .filter(other => other.number < stage.number && approved(other))
    .map(other => ({ project, stage: other, checkout }))
  const unmerged = await findUnmerged(handle, earlier, base)
  let warning = base === wantedBase ? null : await adoptBaseName(handle, project.id, wantedBase, base)
  for (const work of unmerged) {
    const problem = await mergeEarlierStage(handle, work, base)
    warning ??= problem
  }

  try {
    if (!isReadOnly(project) && (!isLevel || unmerged.length)) await pushBase(handle, base, project)
    for (const target of earlier) note(target, { error: null })
  } catch (error) {
    warning ??= messageOf(error)
  }
  await Promise.all(earlier.map(target => announce(handle, target)))
  return { base, warning }
}

/**
 * Saves the new name of the base branch in the project, after `fetch` has followed a branch that was renamed on the
 * remote. Gives the sentence for the user, or null when nothing was renamed.
 */
async function adoptBaseName(
  handle: CheckoutHandle,
  projectId: string,
  oldName: string,
  newName: string,
): Promise<string | null> {
  const search = ['log', '--walk-reflogs', '--branches', '--max-count=1', '--fixed-strings', '--format=%gd']
  const renaming = await must(handle, [...search, `--grep-reflog=renamed ${localRef(oldName)} to `, '--'])
  const [, localName] = /^(.+)@/.exec(renaming) ?? []
  if (!localName) return null
  await updateProject(projectId, { branch: newName })
  const place =
    localName === newName
      ? `, and so has ${handle.display}.`
      : `. What ${oldName} had here is on ${localName}.`
  return `The remote has ${newName} in place of ${oldName} now${place}`
}

/** Makes the base branch in a new repository, with an empty first commit: a branch needs one. */
async function beginBase(handle: CheckoutHandle, base: string, projectId: string): Promise<void> {
  if (await sha(handle, 'HEAD')) throw new GitError(`${base} has no commits yet.`)
  const tree = (await must(handle, ['mktree'], { input: '' })).trim()
  const text = joinParagraphs('chore: begin', `Plovin-Project: ${projectId}`)
  const args = [...(await identity(handle)), 'commit-tree', tree, '-m', text]
  const commit = (await must(handle, args)).trim()
  await must(handle, ['update-ref', localRef(base), commit, ''])
}

/** Of these approved stages, those whose work isn't on the base branch yet. */
export async function findUnmerged(
  handle: CheckoutHandle,
  targets: StageTarget[],
  base: string,
): Promise<UnmergedStage[]> {
  if (!targets.length) return []
  const branches = await Promise.all(targets.map(target => branchOf(handle, target)))
  const allTips = await branchTips(handle, branches)
  // Stages that ran with an early version of the application have no branch. Their files wait in the folder.
  const documents = await Promise.all(
    targets.map(({ stage }, index) => (hasBranch(allTips[index]) ? [] : pathsOf(handle, stage))),
  )
  const paths = documents.flat()
  const changed = paths.length ? (await changedFiles(handle, paths)).map(({ path }) => path) : []

  const results = targets.map(async (target, index): Promise<UnmergedStage[]> => {
    const branch = branches[index] ?? ''
    const tips = allTips[index]
    if (tips && hasBranch(tips)) {
      const isMerged =
        (await isSettled(handle, target, tips, base)) || (await hasOnlyLateWork(handle, target, tips, base))
      return isMerged ? [] : [{ target, branch, workIs: tips.local ? 'local' : 'remote' }]
    }
    const hasChanges = changed.some(isBelow(documents[index] ?? []))
    const isUncommitted = hasChanges && !(await wasMerged(handle, target, base))
    return isUncommitted ? [{ target, branch, workIs: 'uncommitted' }] : []
  })
  return (await Promise.all(results)).flat()
}

const hasBranch = (tips?: BranchTips): boolean => Boolean(tips?.local || tips?.remote)

/**
 * Merges the stage into the base branch. Gives the sentence for the user when something was left out or couldn't be
 * pushed, else null.
 */
async function mergeEarlierStage(
  handle: CheckoutHandle,
  { target, branch, workIs }: UnmergedStage,
  base: string,
): Promise<string | null> {
  const pushError = workIs === 'uncommitted' ? await commitOldDocuments(handle, target, branch, base) : null
  // Commits that people have made themselves, and that the approval hasn't seen, aren't merged.
  const ownWorkNotice = await leaveOwnWork(handle, target, branch, base)
  if (workIs === 'remote') {
    await must(handle, ['branch', '--quiet', '--track', branch, remoteRef(branch)])
  }
  note(target, { busy: `Merging into ${base}…` })
  try {
    await mergeRemoteBranch(handle, target, branch)
    await mergeInto(handle, target, branch, base, { local: true })
  } finally {
    note(target, { busy: null })
  }
  if ((await currentBranch(handle)) === branch) await goTo(handle, base)
  return ownWorkNotice ?? (pushError && `Couldn’t push ${branch}: ${pushError}`)
}

/**
 * Commits the documents of a stage without a branch on a new one, and pushes that. Gives why the push was refused, or
 * null.
 */
async function commitOldDocuments(
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  branch: string,
  base: string,
): Promise<string | null> {
  await switchTo(handle, ['--no-track', '--create', branch, localRef(base)], branch)
  const text = joinParagraphs(
    `${stageSubject(stage)} as approved`,
    'Recorded by Plovin Arbenza: this stage ran before stage branches.',
    trailers(project, stage),
  )
  const committed = await commitTree(handle, text, { paths: await pathsOf(handle, stage) })
  return committed && (await push(handle, branch))
}

/**
 * Merges what is new on the base branch into the stage's branch, so that the product is tested with everybody's work.
 * Throws at a conflict. The branch is then as before, unless the conflict was met at undoing a revert.
 */
export async function followBase(
  handle: CheckoutHandle,
  requested: StageTarget,
  branch: string,
): Promise<void> {
  const target = await withNewestProject(requested)
  const [tips] = await branchTips(handle, [target.project.facts.branch])
  const { base } = await prepareBase(handle, target, tips)
  await goTo(handle, branch)
  // Somebody may have merged the stage to try it out, and reverted that. Merging the revert would remove the stage's
  // work here.
  await undoReverts(handle, base, branch, await revertsOf(handle, target, localRef(branch), base))
  await mergeBase(handle, base, branch)
}

/** Merges the base branch into `branch`, which is checked out. Throws at a conflict, and the branch is then as before. */
export async function mergeBase(handle: CheckoutHandle, base: string, branch: string): Promise<void> {
  if (await isAncestor(handle, localRef(base), 'HEAD')) return
  const merged = await mergeHere(handle, localRef(base), base, [`Merge ${base} into ${branch}`])
  if (merged.code === 0) return
  const { conflicts } = merged
  throw new GitError(
    conflicts.length
      ? `What has reached ${base} since conflicts with the work on ${branch} in ${someOf(conflicts)}. Merge ${base} into it in ${handle.display}, then retry.`
      : `Couldn’t merge ${base} into ${branch}: ${why(merged)}`,
    conflicts.length > 0,
  )
}

/** Merges the base branch into `branch`, then undoes these reverts that came with it. Does nothing when there are none. */
export async function undoReverts(
  handle: CheckoutHandle,
  base: string,
  branch: string,
  reverts: readonly string[],
): Promise<void> {
  if (reverts.length) await mergeBase(handle, base, branch)
  for (const revert of reverts) {
    const wording = { doing: 'undoing a revert', done: `Brought back what ${base} had reverted` }
    const { code, conflicts } = await revertHere(handle, revert, wording)
    if (code !== 0 && conflicts.length) {
      const isConflict = true
      throw new GitError(
        `Somebody has reverted work of ${branch} on ${base}, and it doesn’t go together with newer work in ${someOf(conflicts)}. Revert ${revert.slice(0, 7)} on ${branch} in ${handle.display}, then retry.`,
        isConflict,
      )
    }
  }
}
