// The hosted MCP server. Its tools let an admin's assistant look on at a colleague's application. Everybody else gets
// no tools, and learns only that their authorization is good.

import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import {
  CallToolRequestSchema,
  ErrorCode,
  ListToolsRequestSchema,
  McpError,
} from '@modelcontextprotocol/sdk/types.js'
import { Hono } from 'hono'
import { holderOf } from '../accounts/callers'
import type { House } from '../house'
import { answerFailures } from '../http/answers'
import { callSupport, hasSupportTools, SUPPORT_TOOLS } from '../support/assistant'

export function mcpApp(house: House): Hono {
  const app = new Hono()
  answerFailures(app)
  app.post('/mcp', async c => {
    const holder = await holderOf(house, c.req.header('authorization'), 'mcp').catch(() => null)
    if (!holder?.is_active) {
      const metadata = `${house.address}/.well-known/oauth-protected-resource/mcp`
      return c.json({ error: 'invalid_token' }, 401, {
        'www-authenticate': `Bearer error="invalid_token", resource_metadata="${metadata}"`,
      })
    }

    const server = new Server({ name: 'Plovin Platform', version: '1.0.0' }, { capabilities: { tools: {} } })
    const supportForHolder = async () =>
      (await hasSupportTools(house, holder)) ? house.support?.() : undefined
    server.setRequestHandler(ListToolsRequestSchema, async () => ({
      tools: (await supportForHolder()) ? SUPPORT_TOOLS : [],
    }))
    server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
      const support = await supportForHolder()
      if (!support) throw new McpError(ErrorCode.InvalidParams, `There is no tool “${params.name}” for you.`)
      return callSupport({ house, support, holder }, params.name, params.arguments, c.req.raw.signal)
    })

    // Each request gets a server of its own: nothing is remembered between them.
    const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true })
    await server.connect(transport)
    return transport.handleRequest(c.req.raw)
  })
  // With GET a client would listen for news from the server. There never is any.
  app.all('/mcp', c => c.body(null, 405, { allow: 'POST' }))
  return app
}
