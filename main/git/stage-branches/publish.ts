// Approved work that is on the base branch here reaches the remote also when that didn't answer at once, or when the
// application ended between the merge and the push.

import { join } from 'node:path'
import { getProject } from '../../session'
import { catchUp, resolveBase } from '../checkout/base-branch'
import { openCheckout } from '../checkout/open'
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
import { isApproved } from './approved'
import { hasMarkedCommits } from './landed'
import { note, noteOf } from './notes'
import { findUnmerged } from './prepare-base'
import type { GitProject, GitStage, StageTarget } from './records'
import { stageJob } from './stage-job'

/** Where each project's base branch stood here when all that was approved had reached the remote. */
const publishedTips = new Map<string, { base: string; tip: string | null }>()

type TakeUp = (projectId: string, stage: GitStage) => Promise<unknown>

/**
 * The same for a project that may have no checkout here. Without an answer of the services, nobody knows. `takeUp` is to merge stages whose
 * work isn't even on the base branch here.
 */
export async function publishProject(projectId: string, takeUp: TakeUp): Promise<boolean> {
  const checkout = await findCheckout(projectId)
  if (!checkout) return true
  const known = publishedTips.get(projectId)
  const gitDir = join(checkout.path, '.git')
  const tip = known && (await tipInFile({ gitDir, commonDir: gitDir }, localRef(known.base)))
  if (tip && tip === known.tip) return true
  const project = await getProject(projectId)
  if (!project.ok) return false
  for (const stage of await unmergedStages(project.data, checkout).catch(() => [])) {
    await takeUp(projectId, stage)
  }
  return publishApproved(project.data)
}

/** The application may have ended between an approval and its merge. */
const unmergedStages = (project: GitProject, checkout: Checkout): Promise<GitStage[]> =>
  lockedGit(checkout, async handle => {
    const targets = project.stages.filter(isApproved).map(stage => ({ project, stage, checkout }))
    const find = async () => findUnmerged(handle, targets, await resolveBase(handle, project.facts.branch))
    if (!(await find()).length) return []
    // Others may have merged it.
    await fetch(handle)
    await catchUp(handle, await resolveBase(handle, project.facts.branch))
    return (await find()).map(({ target }) => target.stage)
  })

/** Never fails. Gives whether nothing waits here anymore; each stage's note says why something does. */
export const publishApproved = (project: GitProject): Promise<boolean> =>
  // Git itself may not work there.
  publishAll(project).catch(() => false)

async function publishAll(project: GitProject): Promise<boolean> {
  const checkout = await findCheckout(project.id)
  if (!checkout) return true
  const handle = await openCheckout(checkout)
  const base = await resolveBase(handle, project.facts.branch)
  const { local } = await tipsOf(handle, base)
  for (const stage of await stagesToPublish(handle, project, project.stages.filter(isApproved), base)) {
    const target = { project, stage, checkout }
    // A merge pushes at its end, and tells itself when it can't.
    if (noteOf(project.id, stage.number).busy) return false
    const push = async (place: CheckoutHandle) => {
      note(target, { busy: 'Pushing…' })
      await fetch(place)
      await publish(place, target, await resolveBase(place, project.facts.branch))
      note(target, { busy: null, error: null })
    }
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
  // Somebody may be at work on another branch, and what came to the remote meanwhile has to be merged first.
  const isFree = handle.dir !== checkout.path || (await currentBranch(handle)) === base
  const pushed = isFree
    ? pushBase(handle, base, project)
    : inSpareWorkTree(handle, place => pushBase(place, base, project))
  await pushed.catch(async error => {
    // What somebody has committed since then stays here.
    if ((await stagesToPublish(handle, project, [stage], base)).length) throw error
  })
}

/** The stages whose work is among what the remote lacks. What the user alone has committed there is theirs to push. */
async function stagesToPublish(
  handle: CheckoutHandle,
  project: GitProject,
  stages: GitStage[],
  base: string,
): Promise<GitStage[]> {
  const ours = localRef(base)
  const theirs = remoteRef(base)
  const apart = await aheadBehind(handle, ours, theirs)
  if (apart?.ahead === 0) return []
  const { isThere, waitsOn } = await publicationOf(handle, base)
  if (isThere || waitsOn) return []
  const range = apart ? `${theirs}..${ours}` : ours
  const isWaiting = await Promise.all(
    stages.map(stage => hasMarkedCommits(handle, { project, stage }, range)),
  )
  return stages.filter((_, at) => isWaiting[at])
}
