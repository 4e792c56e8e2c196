// The tools behind the hosted server. Every request stands for itself.

import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

/** What a tool answers, as JSON; what it throws is the tool's own error. */
export type Tools = Record<string, (args: Record<string, unknown>) => unknown>

export async function answerTools(
  request: Request,
  parsedBody: unknown,
  tools: Tools,
  pageSize: number,
): Promise<Response> {
  const server = new Server({ name: 'Vendor MCP', version: '2.0.0' }, { capabilities: { tools: {} } })
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
    const from = Number(params?.cursor ?? 0)
    const names = Object.keys(tools).slice(from, from + pageSize)
    const next = from + pageSize
    return {
      tools: names.map(name => ({
        name,
        description: `Does ${name}.`,
        inputSchema: { type: 'object' as const },
      })),
      ...(next < Object.keys(tools).length && { nextCursor: String(next) }),
    }
  })
  server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
    try {
      const answer = await tools[params.name]?.(params.arguments ?? {})
      return { content: [{ type: 'text' as const, text: JSON.stringify(answer ?? null) }] }
    } catch (error) {
      return { isError: true, content: [{ type: 'text' as const, text: (error as Error).message }] }
    }
  })
  const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true })
  await server.connect(transport)
  return transport.handleRequest(request, { parsedBody })
}
