/** An Ollama server as the main process finds it, for the tests of the screens. */
import type { OllamaAccess, OllamaModel } from '../../../../common/connections'
import { serviceOf } from '../../for-tests'

/**
 * Calls tools unless told otherwise; 19e9 bytes is shown as "19 GB".
 */
const modelOf = (name: string, toolUse = true): OllamaModel => ({
  name,
  family: null,
  parameterSize: '30B',
  quantization: null,
  sizeBytes: 19e9,
  contextWindow: 262_144,
  toolUse,
  cloud: false,
  modifiedAt: null,
})

/**
 * A local server that answers, with two models that call tools and one that doesn't. Nothing is
 * chosen, so effective stands for the automatic pick.
 */
export const ACCESS: OllamaAccess = {
  url: 'http://127.0.0.1:11434',
  saved: true,
  local: true,
  key: false,
  reachable: true,
  version: '0.12.6',
  error: null,
  models: [modelOf('coder'), modelOf('older'), modelOf('embedder', false)],
  chosen: null,
  effective: 'coder',
  loadedContext: null,
  primary: 'plovin_platform',
  fallback: false,
}

/**
 * Spread over ACCESS to get a server that is saved but doesn't answer.
 */
export const AWAY = {
  reachable: false,
  version: null,
  models: [],
  effective: null,
  error: 'Nothing answers.',
}

/**
 * Derives authorized from effective, so a status without a model to run, as with AWAY, is never
 * authorized.
 */
export const statusOf = (more: Partial<OllamaAccess> = {}) => {
  const ollama = { ...ACCESS, ...more }
  const authorized = ollama.effective !== null
  const { error } = ollama
  const data = serviceOf({ toolId: 'ollama', kind: 'provider', authorized, error, tools: [], ollama })
  return { ok: true, data } as const
}
