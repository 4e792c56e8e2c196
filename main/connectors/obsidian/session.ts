// Talks to the vault's MCP server with the user's key.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { ConnectorStatus } from '../../../common/connections'
import { objectIn } from '../../../common/json'
import { codeOf, isCertificateProblem } from '../../../common/node/trust'
import { answerText, explainMcpError, limitedFetch, serverOf, toolList, withMcp } from '../../integrations'
import { firstWords } from '../common/status'
import { ServiceError } from '../common/web'
import { CERTIFICATE_CHANGED, KEY_REJECTED, updateNeeded } from './plugin'
import { type ObsidianSettings, trustOf } from './settings'
import { withTrust } from './trust'

const STEP_MS = 15_000

export const mcpAddress = (url: string): string => `${url}/mcp/`

/** Connects to the server for as long as `use` works. Throws a `ServiceError` with a sentence for the user. */
export async function withVault<T>(
  settings: ObsidianSettings,
  use: (call: CallTool, client: Client) => Promise<T>,
): Promise<T> {
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
  try {
    return await withTrust(trustOf(settings), ask => {
      const transport = new StreamableHTTPClientTransport(new URL(mcpAddress(settings.url)), {
        fetch: limitedFetch(ask),
        requestInit: { headers: { authorization: `Bearer ${settings.key}` } },
      })
      return withMcp(transport, client => use(caller(client), client), { timeoutMs: STEP_MS })
    })
  } catch (error) {
    if (error instanceof ServiceError) throw error
    throw new ServiceError(explain(error), { cause: error })
  }
}

/** Calls a tool. `text` is its answer; `failed` is the first line of that when the tool has failed, and else null. */
type CallTool = (
  name: string,
  args?: Record<string, unknown>,
) => Promise<{ text: string; failed: string | null }>

const caller =
  (client: Client): CallTool =>
  async (name, args = {}) => {
    const answer = await client.callTool({ name, arguments: args }, undefined, { timeout: STEP_MS })
    const text = answerText(answer)
    return { text, failed: answer.isError ? firstWords(text) || 'no reason given' : null }
  }

function explain(error: unknown): string {
  const { code } = error as { code?: unknown }
  if (isCertificateProblem(codeOf(error))) return CERTIFICATE_CHANGED
  if (code === 401 || code === 403) return KEY_REJECTED
  if (code === 404) return updateNeeded(null)
  return `Obsidian’s MCP server didn’t answer: ${explainMcpError(error)}`
}

/** What the server offers, and how many notes and folders lie at the vault's root. */
export const roundTrip = (
  settings: ObsidianSettings,
): Promise<Pick<ConnectorStatus, 'server' | 'tools'> & { entries: number | null }> =>
  withVault(settings, async (call, client) => {
    const { tools } = await client.listTools(undefined, { timeout: STEP_MS })
    const { text, failed } = await call('vault_list')
    if (failed) throw new ServiceError(`Obsidian answered with an error: ${failed}`)
    const files = objectIn(text)?.files
    const entries = Array.isArray(files) ? files.length : null
    return { server: serverOf(client), tools: toolList(tools), entries }
  })
