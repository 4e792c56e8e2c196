// Pushes approved work later when that wasn't possible at once: the remote didn't answer, or the application ended
// between the merge and the push.

import { join } from 'node:path'
import { getProject } from '../../session'
import { levelBase, syncBase } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { open } from '../checkout/open'
import { publicationOf, pushBase } from '../checkout/publish-base'
import { lockedGit } from '../checkout/queue'
import { type Checkout, findCheckout } from '../checkout-types'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { hasRemote } from '../commands/has-remote'
import { remoteRef, waitingRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { tipInFile } from '../commands/tip-in-file'
import { approved } from './approved'
import { hasMarkedCommits } from './landed'
import { note, noteOf } from './notes'
import { findUnmerged } from './prepare-base'
import type { GitProject, GitStage } from './records'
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
  const tipOf = (ref: string) => tipInFile({ gitDir, commonDir: gitDir }, ref)
  const isAsPublished =
    published &&
    (await tipOf(remoteRef(published.base))) === published.tip &&
    (await tipOf(waitingRef(published.base))) === null
  if (isAsPublished) return true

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

  for (const stage of await stagesToPublish(handle, project, base)) {
    const target = { project, stage, checkout }
    // A merge is under way. It pushes at its end, and reports its failures itself.
    if (noteOf(project.id, stage.number).busy) return false
    const push = async (place: CheckoutHandle) => {
      note(target, { busy: 'Pushing…' })
      await fetch(place)
      const newBase = await resolveBase(place, project.facts.branch)
      await levelBase(place, newBase)
      await pushBase(place, newBase)
      note(target, { busy: null, error: null })
      // All is pushed. This says what the user has to do for their own branch.
      await syncBase(place, newBase).catch(error => place.notices.push(messageOf(error)))
    }
    // Nobody's job: it leaves the folder alone while a stage has that to itself, even if it is this one.
    const isPushed = await stageJob(target, push, { by: undefined }).then(
      () => true,
      () => false,
    )
    if (!isPushed) return false
  }
  publishedTips.set(project.id, { base, tip: await sha(handle, remoteRef(base)) })
  return true
}

/** The approved stages with work that waits for its push. */
async function stagesToPublish(
  handle: CheckoutHandle,
  project: GitProject,
  base: string,
): Promise<GitStage[]> {
  if (!(await sha(handle, waitingRef(base))) || !(await hasRemote(handle))) return []
  const { isThere, waitsOn } = await publicationOf(handle, base)
  // The remote has the same files already: on its base branch, or on the branch of a pull request for it.
  if (isThere || waitsOn) return []
  const remote = await sha(handle, remoteRef(base))
  const range = remote ? `${remote}..${waitingRef(base)}` : waitingRef(base)
  const stages = project.stages.filter(approved)
  const areWaiting = await Promise.all(
    stages.map(stage => hasMarkedCommits(handle, { project, stage }, range)),
  )
  return stages.filter((_, index) => areWaiting[index])
}
