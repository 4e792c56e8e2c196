// Makes sure, before a stage begins, that the base branch has the approved work of all earlier stages, whoever has
// approved them and on whichever computer.

import { updateProject } from '../../session'
import { approvedTip, setWaiting, startOfWork, syncBase } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { pushBase } from '../checkout/publish-base'
import { goTo, switchTo } from '../checkout/switch-to'
import { type BranchTips, branchTips } from '../commands/branch-tips'
import { changedFiles } from '../commands/changed-files'
import { type CheckoutHandle, must } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { identity } from '../commands/identity'
import { push } from '../commands/push'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { approved, isReadOnly } from './approved'
import { approvedCommit, isToBeMerged } from './approved-commit'
import { withNewestProject } from './as-it-is-now'
import { bringStage } from './bring-stage'
import { commitTree, isBelow } from './commit-tree'
import { wasMerged } from './landed'
import { mergeBaseInto } from './merge-base-into'
import { branchOf, joinParagraphs, stageSubject, trailers } from './names'
import { note } from './notes'
import { pathsOf } from './paths'
import type { StageTarget } from './records'
import { announce } from './state'

interface UnmergedStage {
  target: StageTarget
  branch: string
  /** The stage ran with an early version of the application: its documents wait in the folder, and it has no branch. */
  isUncommitted: boolean
}

interface PreparedBase {
  base: string
  /** The commit with which new work begins. */
  start: string
  /** What couldn't be done, or that the branch has another name now. Null: nothing of that. */
  warning: string | null
}

/**
 * Brings the approved base branch level with the remote, merges approved stages that it lacks, and pushes it. Throws when an
 * earlier stage can't be merged.
 */
export async function prepareBase(
  handle: CheckoutHandle,
  { project, stage, checkout }: StageTarget,
): Promise<PreparedBase> {
  const wantedBase = project.facts.branch
  const base = await resolveBase(handle, wantedBase)
  const isNew = !(await approvedTip(handle, base)) && !(await hasRef(handle, localRef(base)))
  if (isNew) await beginBase(handle, base, project.id)
  let warning = base === wantedBase ? null : await adoptBaseName(handle, project.id, wantedBase, base)

  const earlier = project.stages
    .filter(other => other.number < stage.number && approved(other))
    .map(other => ({ project, stage: other, checkout }))
  for (const { target, branch, isUncommitted } of await findUnmerged(handle, earlier, base)) {
    const pushError = isUncommitted ? await commitOldDocuments(handle, target, branch, base) : null
    if (pushError) warning ??= `Couldn’t push ${branch}: ${pushError}`
    note(target, { busy: `Merging into ${base}…` })
    await bringStage(handle, target, { branch, base }).finally(() => note(target, { busy: null }))
  }

  try {
    if (!isReadOnly(project)) await pushBase(handle, base)
    for (const target of earlier) note(target, { error: null })
  } catch (error) {
    warning ??= messageOf(error)
  }
  const notFollowing = await syncBase(handle, base).then(() => null, messageOf)
  warning ??= notFollowing
  await Promise.all(earlier.map(target => announce(handle, target)))
  return { base, start: await startOfWork(handle, base), warning }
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
  // An empty remote takes the first branch that it gets for its default, so this one has to be pushed before any other.
  await setWaiting(handle, base, commit)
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

  const tip = await approvedTip(handle, base)
  const results = targets.map(async (target, index): Promise<UnmergedStage[]> => {
    const branch = branches[index] ?? ''
    const commit = await approvedCommit(handle, target, branch, base)
    if (commit || hasBranch(allTips[index])) {
      return commit && (await isToBeMerged(handle, target, commit, tip))
        ? [{ target, branch, isUncommitted: false }]
        : []
    }
    const hasChanges = changed.some(isBelow(documents[index] ?? []))
    const isUncommitted = hasChanges && !(await wasMerged(handle, target, tip ?? localRef(base)))
    return isUncommitted ? [{ target, branch, isUncommitted }] : []
  })
  return (await Promise.all(results)).flat()
}

const hasBranch = (tips?: BranchTips): boolean => Boolean(tips?.local || tips?.remote)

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
  await switchTo(handle, ['--no-track', '--create', branch, await startOfWork(handle, base)], branch)
  const text = joinParagraphs(
    `${stageSubject(stage)} as approved`,
    'Recorded by Plovin Arbenza: this stage ran before stage branches.',
    trailers(project, stage),
  )
  const committed = await commitTree(handle, text, { paths: await pathsOf(handle, stage) })
  return committed && (await push(handle, branch))
}

/**
 * Merges what is new on the approved base branch into the stage's branch, so that the product is tested with everybody's work.
 * Throws at a conflict, and the branch is then as before.
 */
export async function followBase(
  handle: CheckoutHandle,
  requested: StageTarget,
  branch: string,
): Promise<void> {
  const { base } = await prepareBase(handle, await withNewestProject(requested))
  await goTo(handle, branch)
  await mergeBaseInto(handle, base, branch)
}
