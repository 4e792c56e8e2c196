// Every call of a tool goes through here. Somebody must be signed in, the call stays in the workspace in which it has begun, and the
// user can see afterwards who has called what.

import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { programName } from '../../../common/texts'
import { type Failure, fail, messageOf, ok, type Result } from '../../core/result'
import { getIdToken, inWorkspace, resolveWorkspace, selectedWorkspaceId } from '../../session'
import { recordActivity } from '../mcp-server/activity'
import { errorResult, outcomeOf } from './results'

export const clientNameOf = ({ server }: McpServer): string =>
  programName(server.getClientVersion()?.name ?? '') || UNNAMED_CLIENT

const UNNAMED_CLIENT = 'an MCP client'

export const quoted = (client: string): string => (client === UNNAMED_CLIENT ? client : `“${client}”`)

/** Null when somebody is signed in, or else the failure to answer every call with. */
export async function requireSession(): Promise<Failure | null> {
  const session = await checkSession()
  return session.ok ? null : session.error
}

async function checkSession(): Promise<Result<null>> {
  try {
    return (await getIdToken()) ? ok(null) : fail('unauthorized', 'Sign in to Plovin Arbenza first.')
  } catch (error) {
    return fail('unavailable', messageOf(error) || 'Your Plovin session couldn’t be checked.')
  }
}

/** Runs the call in the workspace that is selected now, even if the user selects another one before it ends. */
export async function inWorkspaceOfCall<T>(run: () => Promise<T>): Promise<T> {
  // Right after the start, no window may have asked for the user's last workspace yet.
  if (!selectedWorkspaceId()) await inWorkspace(null, resolveWorkspace)
  return inWorkspace(selectedWorkspaceId(), run)
}

export async function runTool(
  server: McpServer,
  tool: string,
  body: () => Promise<CallToolResult>,
): Promise<CallToolResult> {
  const result = await runIfSignedIn(body)
  recordActivity(clientNameOf(server), tool, outcomeOf(result))
  return result
}

async function runIfSignedIn(body: () => Promise<CallToolResult>): Promise<CallToolResult> {
  const refused = await requireSession()
  if (refused) return errorResult(refused)
  try {
    return await inWorkspaceOfCall(body)
  } catch (error) {
    return errorResult({ code: 'internal_error', message: messageOf(error) })
  }
}
