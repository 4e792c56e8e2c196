import { OS } from '../../core/platform'
import { fail, type Result } from '../../core/result'
import { isHeld } from '../checkout/queue'
import { findCheckout } from '../checkout-types'
import { isApproved } from './approved'
import { commitStage } from './commit'
import { mergeStage } from './merge'
import { stageSubject } from './names'
import { note } from './notes'
import { isNamedOnly } from './paths'
import type { StageGitState } from './records'
import { readStageState, stageFor } from './state'

/** Does again what the user was told had failed: the merge of an approved stage, else its commit and push. */
export async function retryStage(projectId: string, stageNumber: number): Promise<Result<StageGitState>> {
  const found = await stageFor(projectId, stageNumber)
  if (!found.ok) return found
  const { repositoryUrl, repository } = found.data.project.facts
  const checkout = await findCheckout(projectId, repositoryUrl || repository || '')
  if (!checkout) return fail('invalid_state', `This project has no checkout on ${OS.thisDevice} yet.`)
  const target = { ...found.data, checkout }
  note(target, { error: null })
  if (isApproved(target.stage)) {
    await mergeStage(target)
  } else {
    const files = isNamedOnly(target.stage) || isHeld(checkout) ? { paths: [] } : {}
    await commitStage(target, { subject: stageSubject(target.stage) }, files)
  }
  return readStageState(projectId, stageNumber)
}
