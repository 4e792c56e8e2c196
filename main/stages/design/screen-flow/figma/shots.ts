// Gets a picture of each screen from Figma's MCP server.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import {
  answerText,
  callTool,
  explainMcpError,
  listening,
  noteSuccessfulUse,
  withMcp,
} from '../../../../integrations'
import { type Thumbnail, thumbnailOf } from '../../thumbnails'

const CONNECT_MS = 15_000
const SHOT_TIMEOUT_MS = 60_000
const UNKNOWN_NODE = /not\s+found|no\s+node|invalid\s+node|doesn.t\s+exist/i

interface Shot {
  /** Whether the design has such a node, as far as Figma tells. */
  found: boolean
  picture: Thumbnail | null
}

export interface ShotLimits {
  signal?: AbortSignal
  /** How long Figma may take for one picture. */
  timeoutMs?: number
}

/**
 * Takes the pictures one after the other. Gives them by the ids of their nodes. A single picture that fails is only missing, but without
 * Figma it rejects with a sentence for the user.
 */
export async function takeShots(
  url: string,
  nodes: readonly string[],
  { signal, timeoutMs = SHOT_TIMEOUT_MS }: ShotLimits,
): Promise<Map<string, Shot>> {
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
  const { ErrorCode, McpError } = await import('@modelcontextprotocol/sdk/types.js')
  const figmaGone = new AbortController()
  const signals = signal ? [figmaGone.signal, signal] : [figmaGone.signal]
  const options = { timeout: timeoutMs, signal: AbortSignal.any(signals) }

  async function takeAll(client: Client) {
    // When Figma is closed in the middle of an answer, the client would wait for the rest until the time is over.
    client.onerror = () => {
      void listening(url).then(isThere => {
        if (!isThere) figmaGone.abort()
      })
    }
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
        // A single picture may take too long. After two in a row, Figma doesn't answer any more.
        if (figmaGone.signal.aborted || code === ErrorCode.ConnectionClosed || timeOuts > 1) {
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
    const shots = await withMcp(transport, takeAll, { signal, timeoutMs: CONNECT_MS })
    noteSuccessfulUse('figma')
    return shots
  } catch (error) {
    signal?.throwIfAborted()
    throw new Error(explainMcpError(error), { cause: error })
  }
}

type ToolAnswer = Awaited<ReturnType<Client['callTool']>>

async function shotOf(answer: ToolAnswer): Promise<Shot> {
  if (answer.isError) return { found: !UNKNOWN_NODE.test(answerText(answer)), picture: null }
  const content = answer.content as { type: string; data?: string }[]
  const data = content.find(part => part.type === 'image' && part.data)?.data
  return { found: true, picture: data ? await thumbnailOf(Buffer.from(data, 'base64')) : null }
}
