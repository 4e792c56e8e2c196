// Answers one request to an MCP server over HTTP, with whatever tools it is given. It speaks the real protocol, but
// tells next to nothing of a tool: every one takes any arguments. No sessions are kept, so each request stands for
// itself.

import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

/** What each tool answers, which is sent as JSON. What it throws is sent as the tool's own error. */
export type Tools = Record<string, (args: Record<string, unknown>) => unknown>

interface Offer {
  tools: Tools
  /** How many tools are listed at once: clients have to ask for the next page. */
  pageSize: number
}

/** `body`: the request's, already parsed. */
export async function answerTools(
  request: Request,
  body: unknown,
  { tools, pageSize }: Offer,
): Promise<Response> {
  const server = new Server({ name: 'Vendor MCP', version: '2.0.0' }, { capabilities: { tools: {} } })

  server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
    const start = Number(params?.cursor ?? 0)
    const end = start + pageSize
    const names = Object.keys(tools)
    return {
      tools: names.slice(start, end).map(name => ({
        name,
        description: `Does ${name}.`,
        inputSchema: { type: 'object' as const },
      })),
      ...(end < names.length && { nextCursor: String(end) }),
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
  return transport.handleRequest(request, { parsedBody: body })
}
