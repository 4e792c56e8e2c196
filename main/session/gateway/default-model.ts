// The model that agents work with on the Plovin Platform: the one that the user has chosen, or else the best one. The choice
// counts for everybody who signs in on this machine.

import { fail, ok, type Result } from '../../core/result'
import { settingsFile } from '../../core/settings-file'
import { ACCOUNT_REFUSED, codingModels, fetchCatalog, type GatewayModel } from './catalog'
import { NO_KEY } from './key'

export interface ModelChoice {
  /** The models that can write code, the best first. */
  models: GatewayModel[]
  /** The id that the user has chosen. Null: the best one is used. */
  chosen: string | null
  /** The model that turns will use. */
  effective: string | null
  error: string | null
  /** The gateway lets this account use no model, not even the chosen one. */
  refusal?: { message: string }
  /** The gateway gives no answer now, so nobody knows which models there are. */
  unknown?: true
}

const file = settingsFile<{ defaultModel: string | null }>('plovin-platform.json')

function readChosen(): string | null {
  const { defaultModel } = file.read()
  return typeof defaultModel === 'string' && defaultModel ? defaultModel : null
}

export async function models(): Promise<ModelChoice> {
  const chosen = readChosen()
  const catalog = await fetchCatalog()
  if (!catalog.ok) {
    const { code, message } = catalog.error
    const isRefused = code === ACCOUNT_REFUSED || code === NO_KEY
    return {
      models: [],
      chosen,
      effective: chosen,
      error: message,
      ...(isRefused ? { refusal: { message } } : { unknown: true }),
    }
  }
  const usableModels = codingModels(catalog.data)
  const isServed = catalog.data.some(model => model.id === chosen)
  return {
    models: usableModels,
    chosen,
    effective: (isServed ? chosen : usableModels[0]?.id) ?? null,
    error: usableModels.length ? null : 'The Plovin Platform has no chat model that calls tools.',
  }
}

/** An empty `model` chooses the best one again. While the catalog can't be read, any id is taken. */
export async function setDefaultModel(model: unknown): Promise<Result<ModelChoice>> {
  const id = typeof model === 'string' ? model.trim() : ''
  const catalog = id ? await fetchCatalog() : null
  const isUnknown = catalog?.ok && !catalog.data.some(servedModel => servedModel.id === id)
  if (isUnknown) {
    return fail('validation_failed', `The Plovin Platform doesn’t serve “${id}”.`)
  }
  try {
    file.write({ defaultModel: id || null })
  } catch (error) {
    return fail('save_failed', `Couldn’t save the default model: ${(error as Error).message}`)
  }
  return ok(await models())
}

export async function effectiveModel(): Promise<Result<{ model: string; chosen: boolean }>> {
  const { chosen, effective, error, unknown } = await models()
  if (effective) return ok({ model: effective, chosen: effective === chosen })
  return fail(unknown ? 'not_available' : 'no_model', error ?? 'No Plovin Platform model is available.')
}
