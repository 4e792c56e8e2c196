import { OS } from '../../core/platform'
import { fail, type Result } from '../../core/result'
import { isHeld } from '../checkout/queue'
import { findCheckout } from '../checkout-types'
import { approved } from './approved'
import { commitStage } from './commit'
import { mergeStage } from './merge'
import { stageSubject } from './names'
import { note } from './notes'
import { pathsOf } from './paths'
import type { StageGitState } from './records'
import { stageFor, state } from './state'

/** Tries again what has failed: the merge of an approved stage, else its commit and push. Gives the state afterwards. */
export async function retry(projectId: string, stageNumber: number): Promise<Result<StageGitState>> {
  const projectAndStage = await stageFor(projectId, stageNumber)
  if (!projectAndStage.ok) return projectAndStage
  const { repositoryUrl, repository } = projectAndStage.data.project.facts
  const checkout = await findCheckout(projectId, repositoryUrl || repository || '')
  if (!checkout) return fail('invalid_state', `This project has no checkout on ${OS.thisDevice} yet.`)
  const target = { ...projectAndStage.data, checkout }
  note(target, { error: null })
  if (approved(target.stage)) {
    await mergeStage(target)
  } else {
    // Without documents of its own, or while an agent is at work, a stage has nothing to commit in the folder: the files
    // there may be unfinished, or the user's own. Then only earlier commits are pushed.
    const hasDocuments = (await pathsOf({ dir: checkout.path }, target.stage)).length > 0
    const files = !hasDocuments || isHeld(checkout) ? { paths: [] } : {}
    await commitStage(target, { subject: stageSubject(target.stage) }, files)
  }
  return state(projectId, stageNumber)
}
