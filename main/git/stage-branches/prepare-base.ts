// Before a stage begins, what earlier stages were approved with is on the base branch, whoever approved them and
// wherever.

import { updateProject } from '../../session'
import { resolveBase, syncBase } from '../checkout/base-branch'
import { mergeHere, revertHere } from '../checkout/merge-here'
import { pushBase } from '../checkout/publish-base'
import { goTo, switchTo } from '../checkout/switch-to'
import { type BranchTips, branchTips } from '../commands/branch-tips'
import { changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { push } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { validBranch } from '../commands/valid-branch'
import { whyFailed } from '../commands/why'
import { isApproved, isReadOnly } from './approved'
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

type UnmergedStage = { target: StageTarget; branch: string; found: 'local' | 'remote' | 'uncommitted' }

/**
 * Brings the base branch level with the remote, and what was approved earlier onto it. Gives a warning when something
 * couldn't be pushed; throws when an earlier stage can't be merged.
 */
export async function prepareBase(
  handle: CheckoutHandle,
  { project, stage, checkout }: StageTarget,
  /** Those of the branch that the project names. */
  tips?: BranchTips,
): Promise<{ base: string; warning: string | null }> {
  const wanted = project.facts.branch
  const level = !!tips?.local && tips.local === tips.remote && (await validBranch(handle, wanted))
  const base = level ? wanted : await resolveBase(handle, wanted)
  if (!level) {
    await syncBase(handle, base).catch(() => {})
    if (!(await hasRef(handle, localRef(base)))) await beginBase(handle, base, project.id)
  }

  const earlier = project.stages
    .filter(other => other.number < stage.number && isApproved(other))
    .map(other => ({ project, stage: other, checkout }))
  const unsettled = await findUnmerged(handle, earlier, base)
  let warning = base === wanted ? null : await adoptBaseName(handle, project.id, wanted, base)
  for (const work of unsettled) {
    const problem = await mergeEarlierStage(handle, work, base)
    warning ??= problem
  }
  try {
    if (!isReadOnly(project) && (!level || unsettled.length)) await pushBase(handle, base, project)
    for (const target of earlier) note(target, { error: null })
  } catch (error) {
    warning ??= messageOf(error)
  }
  await Promise.all(earlier.map(target => announce(handle, target)))
  return { base, warning }
}

/** Git has followed a branch that was renamed on the remote. The user and the project's screens learn it here. */
async function adoptBaseName(
  handle: CheckoutHandle,
  projectId: string,
  before: string,
  now: string,
): Promise<string | null> {
  const search = ['log', '--walk-reflogs', '--branches', '--max-count=1', '--fixed-strings', '--format=%gd']
  const moved = await gitOrThrow(handle, [...search, `--grep-reflog=renamed ${localRef(before)} to `, '--'])
  const [, here] = /^(.+)@/.exec(moved) ?? []
  if (!here) return null
  await updateProject(projectId, { branch: now })
  const place = here === now ? `, and so has ${handle.display}.` : `. What ${before} had here is on ${here}.`
  return `The remote has ${now} in place of ${before} now${place}`
}

/** A repository that was just made has no branches, and none can be made without a commit. */
async function beginBase(handle: CheckoutHandle, base: string, projectId: string): Promise<void> {
  if (await sha(handle, 'HEAD')) throw new GitError(`${base} has no commits yet.`)
  const tree = (await gitOrThrow(handle, ['mktree'], { input: '' })).trim()
  const text = joinParagraphs('chore: begin', `Plovin-Project: ${projectId}`)
  const args = [...(await identity(handle)), 'commit-tree', tree, '-m', text]
  const commit = (await gitOrThrow(handle, args)).trim()
  await gitOrThrow(handle, ['update-ref', localRef(base), commit, ''])
}

/** Those whose work isn't on the base branch yet. */
export async function findUnmerged(
  handle: CheckoutHandle,
  earlier: StageTarget[],
  base: string,
): Promise<UnmergedStage[]> {
  if (!earlier.length) return []
  const branches = await Promise.all(earlier.map(target => branchOf(handle, target)))
  const tips = await branchTips(handle, branches)
  // A stage may have run before there were stage branches: then its files wait in the checkout.
  const documents = await Promise.all(
    earlier.map(({ stage }, at) => (tips[at]?.local || tips[at]?.remote ? [] : pathsOf(handle, stage))),
  )
  const paths = documents.flat()
  const changed = paths.length ? (await changedFiles(handle, paths)).map(({ path }) => path) : []
  const works = earlier.map(async (target, at): Promise<UnmergedStage[]> => {
    const branch = branches[at] ?? ''
    const found = tips[at]
    if (found?.local || found?.remote) {
      const settled =
        (await isSettled(handle, target, found, base)) || (await hasOnlyLateWork(handle, target, found, base))
      return settled ? [] : [{ target, branch, found: found.local ? 'local' : 'remote' }]
    }
    const waits = changed.some(isBelow(documents[at] ?? [])) && !(await wasMerged(handle, target, base))
    return waits ? [{ target, branch, found: 'uncommitted' }] : []
  })
  return (await Promise.all(works)).flat()
}

async function mergeEarlierStage(
  handle: CheckoutHandle,
  { target, branch, found }: UnmergedStage,
  base: string,
): Promise<string | null> {
  const reason = found === 'uncommitted' ? await commitOldDocuments(handle, target, branch, base) : null
  const left = await leaveOwnWork(handle, target, branch, base)
  if (found === 'remote') {
    await gitOrThrow(handle, ['branch', '--quiet', '--track', branch, remoteRef(branch)])
  }
  note(target, { busy: `Merging into ${base}…` })
  try {
    await mergeRemoteBranch(handle, target, branch)
    await mergeInto(handle, target, branch, base, { local: true })
  } finally {
    note(target, { busy: null })
  }
  if ((await currentBranch(handle)) === branch) await goTo(handle, base)
  return left ?? (reason && `Couldn’t push ${branch}: ${reason}`)
}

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
 * Brings what has reached the base branch since the stage's branch was made into it: whoever tests the product tests what
 * everybody has. Throws when the two don't go together; the branch is as before then, unless only a revert is left to undo by hand.
 */
export async function followBase(handle: CheckoutHandle, asked: StageTarget, branch: string): Promise<void> {
  const target = await withNewestProject(asked)
  const [tips] = await branchTips(handle, [target.project.facts.branch])
  const { base } = await prepareBase(handle, target, tips)
  await goTo(handle, branch)
  // Else the merge takes the stage's own work off its branch where somebody has tried that out on the base branch and reverted it there.
  await undoReverts(handle, base, branch, await revertsOf(handle, target, localRef(branch), base))
  await mergeBase(handle, base, branch)
}

/** The same inside a job, for the branch that is checked out. */
export async function mergeBase(handle: CheckoutHandle, base: string, branch: string): Promise<void> {
  if (await isAncestor(handle, localRef(base), 'HEAD')) return
  const merged = await mergeHere(handle, localRef(base), base, [`Merge ${base} into ${branch}`])
  if (merged.code === 0) return
  const { conflicts } = merged
  throw new GitError(
    conflicts.length
      ? `What has reached ${base} since conflicts with the work on ${branch} in ${someOf(conflicts)}. Merge ${base} into it in ${handle.display}, then retry.`
      : `Couldn’t merge ${base} into ${branch}: ${whyFailed(merged)}`,
    conflicts.length > 0,
  )
}

/** The same with what the base branch has "taken back" of the work on that branch. */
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
      throw new GitError(
        `Somebody has reverted work of ${branch} on ${base}, and it doesn’t go together with newer work in ${someOf(conflicts)}. Revert ${revert.slice(0, 7)} on ${branch} in ${handle.display}, then retry.`,
        true,
      )
    }
  }
}
