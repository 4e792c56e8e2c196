import { explainMcpError, GrantError } from '../../integrations'
import { isNetworkFailure } from './network'

/** What a hosted server that wasn't reached, or didn't let the application in, means for a step. */
export function mcpFailure(error: Error & { code?: unknown }) {
  if (error instanceof GrantError) return { message: error.message, grant: true, network: false }
  const message = explainMcpError(error)
  const away = typeof error.code === 'number' && error.code >= 500
  return { message, grant: false, network: away || isNetworkFailure(`${error.message} ${message}`) }
}
