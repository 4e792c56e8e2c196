// What every tool goes through: somebody must be signed in, the call stays in the workspace that it began in, and the user can
// see afterwards who has called what.

import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { programName } from '../../../common/texts'
import { type Failure, fail, messageOf, ok, type Result } from '../../core/result'
import { getIdToken, inWorkspace, resolveWorkspace, selectedWorkspaceId } from '../../session'
import { recordActivity } from '../mcp-server/activity'
import { errorResult, outcomeOf } from './results'

export const clientNameOf = ({ server }: McpServer): string =>
  programName(server.getClientVersion()?.name ?? '') || NAMELESS

const NAMELESS = 'an MCP client'

export const quoted = (client: string): string => (client === NAMELESS ? client : `“${client}”`)

/** Why nobody can be served; null: somebody is signed in. */
export async function requireSession(): Promise<Failure | null> {
  const session = await signedIn()
  return session.ok ? null : session.error
}

async function signedIn(): Promise<Result<null>> {
  try {
    return (await getIdToken()) ? ok(null) : fail('unauthorized', 'Sign in to Plovin Arbenza first.')
  } catch (error) {
    return fail('unavailable', messageOf(error) || 'Your Plovin session couldn’t be checked.')
  }
}

/** The user may switch meanwhile: the call stays where it began. */
export async function inCall<T>(run: () => Promise<T>): Promise<T> {
  // No window has asked for the user's last choice yet.
  if (!selectedWorkspaceId()) await inWorkspace(null, resolveWorkspace)
  return inWorkspace(selectedWorkspaceId(), run)
}

export async function runTool(
  server: McpServer,
  tool: string,
  body: () => Promise<CallToolResult>,
): Promise<CallToolResult> {
  const result = await answerOf(body)
  recordActivity(clientNameOf(server), tool, outcomeOf(result))
  return result
}

async function answerOf(body: () => Promise<CallToolResult>): Promise<CallToolResult> {
  const refused = await requireSession()
  if (refused) return errorResult(refused)
  try {
    return await inCall(body)
  } catch (error) {
    return errorResult({ code: 'internal_error', message: messageOf(error) })
  }
}
