// Pushes approved work later when that wasn't possible at once: the remote didn't answer, or the application ended
// between the merge and the push.

import { join } from 'node:path'
import { getProject } from '../../session'
import { catchUp, resolveBase } from '../checkout/base-branch'
import { open } from '../checkout/open'
import { publicationOf, pushBase } from '../checkout/publish-base'
import { lockedGit } from '../checkout/queue'
import { inSpareWorkTree } from '../checkout/spare-work-tree'
import { type Checkout, findCheckout } from '../checkout-types'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { localRef, remoteRef } from '../commands/refs'
import { tipInFile } from '../commands/tip-in-file'
import { approved } from './approved'
import { hasMarkedCommits } from './landed'
import { note, noteOf } from './notes'
import { findUnmerged } from './prepare-base'
import type { GitProject, GitStage, StageTarget } from './records'
import { stageJob } from './stage-job'

/**
 * The last commit of each project's base branch for which all approved work was pushed, by project id. Saves looking
 * again.
 */
const publishedTips = new Map<string, { base: string; tip: string | null }>()

type TakeUp = (projectId: string, stage: GitStage) => Promise<unknown>

/**
 * Merges and pushes all that is approved and still waits here. Gives whether nothing waits anymore. False also when the
 * services don't answer. `takeUp` merges a stage whose work isn't on the base branch yet.
 */
export async function publishProject(projectId: string, takeUp: TakeUp): Promise<boolean> {
  const checkout = await findCheckout(projectId)
  if (!checkout) return true

  const published = publishedTips.get(projectId)
  const gitDir = join(checkout.path, '.git')
  const tip = published && (await tipInFile({ gitDir, commonDir: gitDir }, localRef(published.base)))
  if (tip && tip === published.tip) return true

  const project = await getProject(projectId)
  if (!project.ok) return false
  for (const stage of await unmergedStages(project.data, checkout).catch(() => [])) {
    await takeUp(projectId, stage)
  }
  return publishApproved(project.data)
}

/** Approved stages that aren't merged: the application may have ended between the approval and the merge. */
const unmergedStages = (project: GitProject, checkout: Checkout): Promise<GitStage[]> =>
  lockedGit(checkout, async handle => {
    const targets = project.stages.filter(approved).map(stage => ({ project, stage, checkout }))
    const find = async () => findUnmerged(handle, targets, await resolveBase(handle, project.facts.branch))
    if (!(await find()).length) return []
    // Somebody else may have merged them, so it is looked up again after a fetch.
    await fetch(handle)
    await catchUp(handle, await resolveBase(handle, project.facts.branch))
    return (await find()).map(({ target }) => target.stage)
  })

/**
 * Pushes approved work that is on the base branch. Never fails. Gives whether all of it is pushed; else a stage's note
 * says why not.
 */
export const publishApproved = (project: GitProject): Promise<boolean> =>
  // Fails when git can't work in the checkout at all.
  publishAll(project).catch(() => false)

async function publishAll(project: GitProject): Promise<boolean> {
  const checkout = await findCheckout(project.id)
  if (!checkout) return true
  const handle = await open(checkout)
  const base = await resolveBase(handle, project.facts.branch)
  const { local } = await tipsOf(handle, base)

  for (const stage of await stagesToPublish(handle, project, project.stages.filter(approved), base)) {
    const target = { project, stage, checkout }
    // A merge is under way. It pushes at its end, and reports its failures itself.
    if (noteOf(project.id, stage.number).busy) return false
    const push = async (place: CheckoutHandle) => {
      note(target, { busy: 'Pushing…' })
      await fetch(place)
      await publish(place, target, await resolveBase(place, project.facts.branch))
      note(target, { busy: null, error: null })
    }
    // Nobody's job: it leaves the folder alone while a stage has that to itself, even if it is this one.
    const isPushed = await stageJob(target, push, { by: undefined }).then(
      () => true,
      () => false,
    )
    if (!isPushed) return false
  }
  publishedTips.set(project.id, { base, tip: local })
  return true
}

/** Pushes the base branch if it has work of this stage that the remote lacks. */
export async function publish(handle: CheckoutHandle, target: StageTarget, base: string): Promise<void> {
  const { project, stage, checkout } = target
  if (!(await stagesToPublish(handle, project, [stage], base)).length) return

  // Pushing may need a merge on the base branch first. With another branch in the folder, that is done in a spare work tree.
  const canUseFolder = handle.dir !== checkout.path || (await currentBranch(handle)) === base
  const pushed = canUseFolder
    ? pushBase(handle, base, project)
    : inSpareWorkTree(handle, place => pushBase(place, base, project))
  await pushed.catch(async error => {
    // The failure may be about newer commits of the user alone. Then this stage's work is pushed, and all is well.
    if ((await stagesToPublish(handle, project, [stage], base)).length) throw error
  })
}

/** Those of these stages with commits on the local base branch that the remote lacks. */
async function stagesToPublish(
  handle: CheckoutHandle,
  project: GitProject,
  stages: GitStage[],
  base: string,
): Promise<GitStage[]> {
  const ours = localRef(base)
  const theirs = remoteRef(base)
  const difference = await aheadBehind(handle, ours, theirs)
  if (difference?.ahead === 0) return []
  const { isThere, waitsOn } = await publicationOf(handle, base)
  // The remote has the same files already: on its base branch, or on the branch of a pull request for it.
  if (isThere || waitsOn) return []
  const range = difference ? `${theirs}..${ours}` : ours
  const areUnpushed = await Promise.all(
    stages.map(stage => hasMarkedCommits(handle, { project, stage }, range)),
  )
  return stages.filter((_, index) => areUnpushed[index])
}
