// Figma's desktop application, as far as its MCP server goes. It lists the tools of the real one, but whichever is
// called answers with a picture of a frame, as `get_screenshot` does: nothing else of a file can be read.
//
//   const figma = await startFigma({ '12:34': picture })
//   onTestFinished(() => figma.close())

import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { serve } from './listen'

/** A picture, or the error that Figma gives in its place. "silent": it never answers. */
export type FigmaFrame = Uint8Array | { says: string } | 'silent'

const TOOLS = ['get_metadata', 'get_design_context', 'get_variable_defs', 'get_screenshot', 'whoami']

export interface FigmaDouble {
  url: string
  /** The ids of the frames that were asked for, in order. */
  askedFrames: string[]
  /** Runs something at the moment when this frame is asked for, before the answer. */
  onAsked(frameId: string, run: () => void): void
  /** The application is closed: what it is being asked stays without an answer. */
  close(): Promise<void>
}

/** `frames`: those of the open file, by their ids. */
export async function startFigma(frames: Record<string, FigmaFrame>): Promise<FigmaDouble> {
  const askedFrames: string[] = []
  const listeners = new Map<string, () => void>()

  function screenshot(id: string) {
    askedFrames.push(id)
    listeners.get(id)?.()
    const frame = frames[id] ?? { says: `Node ${id} not found.` }
    if (frame === 'silent') return new Promise<never>(() => {})
    if ('says' in frame) return { isError: true, content: [{ type: 'text' as const, text: frame.says }] }
    const data = Buffer.from(frame).toString('base64')
    return { content: [{ type: 'image' as const, mimeType: 'image/png', data }] }
  }

  async function answer(request: Request): Promise<Response> {
    if (request.method !== 'POST') return new Response(null, { status: 405 })
    const server = new Server({ name: 'Figma', version: '1.0.0' }, { capabilities: { tools: {} } })
    server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: TOOLS.map(name => ({ name, inputSchema: { type: 'object' as const } })),
    }))
    server.setRequestHandler(CallToolRequestSchema, ({ params }) =>
      screenshot(String(params.arguments?.nodeId)),
    )
    // Answers come as a stream of events, which can break off.
    const transport = new WebStandardStreamableHTTPServerTransport()
    await server.connect(transport)
    return transport.handleRequest(request)
  }

  const { url, close } = await serve(answer)
  return {
    url: `${url}/mcp`,
    askedFrames,
    onAsked: (frameId, run) => void listeners.set(frameId, run),
    close,
  }
}
