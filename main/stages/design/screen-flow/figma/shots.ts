// Has Figma draw the screens of a design, over its MCP server.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { answerText, callTool, explainMcpError, listening, used, withMcp } from '../../../../integrations'
import { type Thumbnail, thumbnailOf } from '../../thumbnails'

const CONNECT_MS = 15_000
const SHOT_TIMEOUT_MS = 60_000
const UNKNOWN_NODE = /not\s+found|no\s+node|invalid\s+node|doesn.t\s+exist/i

interface Shot {
  /** The design has such a node, as far as Figma tells. */
  found: boolean
  picture: Thumbnail | null
}

export interface ShotLimits {
  signal?: AbortSignal
  /** For each picture. */
  timeoutMs?: number
}

/** One after the other, by the nodes' ids. Rejects with a sentence when Figma has gone; one picture that fails is only missing. */
export async function takeShots(
  url: string,
  nodes: readonly string[],
  { signal, timeoutMs = SHOT_TIMEOUT_MS }: ShotLimits,
): Promise<Map<string, Shot>> {
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
  const { ErrorCode, McpError } = await import('@modelcontextprotocol/sdk/types.js')
  const gone = new AbortController()
  const options = { timeout: timeoutMs, signal: AbortSignal.any([gone.signal, ...(signal ? [signal] : [])]) }

  async function take(client: Client) {
    // An answer that breaks off would be waited for until its time is over.
    client.onerror = () => void listening(url).then(isThere => isThere || gone.abort())
    const shots = new Map<string, Shot>()
    let timeOuts = 0
    for (const nodeId of nodes) {
      signal?.throwIfAborted()
      const call = { name: 'get_screenshot', arguments: { nodeId } }
      try {
        shots.set(nodeId, await shotOf(await callTool(client, call, options)))
        timeOuts = 0
      } catch (error) {
        const code = error instanceof McpError ? error.code : ErrorCode.ConnectionClosed
        timeOuts = code === ErrorCode.RequestTimeout ? timeOuts + 1 : 0
        if (gone.signal.aborted || code === ErrorCode.ConnectionClosed || timeOuts > 1) {
          throw new Error(
            'Figma stopped answering while its screens were read. Open the file in Figma’s desktop app, then try again.',
          )
        }
        shots.set(nodeId, { found: true, picture: null })
      }
    }
    return shots
  }

  try {
    const transport = new StreamableHTTPClientTransport(new URL(url))
    const shots = await withMcp(transport, take, { signal, timeoutMs: CONNECT_MS })
    used('figma')
    return shots
  } catch (error) {
    signal?.throwIfAborted()
    throw new Error(explainMcpError(error), { cause: error })
  }
}

async function shotOf(answer: Awaited<ReturnType<Client['callTool']>>): Promise<Shot> {
  if (answer.isError) return { found: !UNKNOWN_NODE.test(answerText(answer)), picture: null }
  const content = answer.content as { type: string; data?: string }[]
  const data = content.find(part => part.type === 'image' && part.data)?.data
  return { found: true, picture: data ? await thumbnailOf(Buffer.from(data, 'base64')) : null }
}
