import { wordsMayPass } from '../../core/may-pass'
import { explainMcpError, GrantError } from '../../integrations'

/** Whether a failure is the network's, and may pass by itself. */
export const isNetworkFailure = (message: string): boolean =>
  wordsMayPass(message, /network|time(?:d )?-?out/i)

/** What a hosted server that wasn't reached, or didn't let the application in, means for a step. */
export function mcpFailure(error: Error & { code?: unknown }) {
  if (error instanceof GrantError) return { message: error.message, grant: true, network: false }
  const message = explainMcpError(error)
  const away = typeof error.code === 'number' && error.code >= 500
  return { message, grant: false, network: away || isNetworkFailure(`${error.message} ${message}`) }
}
