// What it means for a step when the hosted MCP server that it uses fails.

import { wordsMayPass } from '../../core/may-pass'
import { explainMcpError, GrantError } from '../../integrations'

/** Whether a failure is the network's, and may pass by itself. */
export const isNetworkFailure = (message: string): boolean =>
  wordsMayPass(message, /network|time(?:d )?-?out/i)

interface McpFailure {
  message: string
  /** The application has no permission there any more: the user has to connect the account again. */
  grant: boolean
  /** The server wasn't reached, or has a failure of its own: both may pass. */
  network: boolean
}

export function mcpFailure(error: Error & { code?: unknown }): McpFailure {
  if (error instanceof GrantError) return { message: error.message, grant: true, network: false }
  const message = explainMcpError(error)
  const isServersFault = typeof error.code === 'number' && error.code >= 500
  const network = isServersFault || isNetworkFailure(`${error.message} ${message}`)
  return { message, grant: false, network }
}
