// The models of the Plovin Platform, with what OpenCode makes of the choice.

import { fail, ok, type Result } from '../../core/result'
import { type ModelChoice, models, setDefaultModel } from '../../session'
import type { PlovinModels } from '../answers'
import { laterAreas } from '../later-areas'

/**
 * Wraps the choice in a success even if it holds a refusal, which the caller finds in the data.
 */
export const plovinModels = async (): Promise<Result<PlovinModels>> => ok(await withOpencode(await models()))

/**
 * After a success the answer is built from the choice just saved, without asking for the models
 * again.
 */
export async function plovinSetModel(model: unknown): Promise<Result<PlovinModels>> {
  const chosen = await setDefaultModel(model)
  if (chosen.ok) return ok(await withOpencode(chosen.data))
  return fail('validation_failed', chosen.error.message || 'Couldn’t save the default model.')
}

/**
 * A refused choice counts as no model for OpenCode.
 */
const withOpencode = async (choice: ModelChoice): Promise<PlovinModels> => ({
  ...choice,
  opencode: await laterAreas().opencodeRunsOn(choice.refusal ? null : choice.effective),
})
