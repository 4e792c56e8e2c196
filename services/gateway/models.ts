// Which server the gateway passes requests for AI models on to.

export interface ModelServer {
  address: string
  key: string
}

/**
 * Reads the model server from the environment. An address that can't be used counts as
 * none: the application must still start.
 */
export function modelServer(environment: Record<string, string | undefined>): ModelServer | null {
  const address = environment.PLOVIN_MODELS_URL?.trim().replace(/\/+$/, '')
  if (!address || !/^https?:/i.test(address) || !URL.canParse(address)) return null
  return { address, key: environment.PLOVIN_MODELS_KEY?.trim() ?? '' }
}
