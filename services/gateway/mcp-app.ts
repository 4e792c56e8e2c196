// The hosted MCP server. With its tools an admin's assistant looks on at a colleague's application; for everybody else it has
// none, and says only that their authorization is good.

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
import { callSupport, offersSupport, SUPPORT_TOOLS } from '../support/assistant'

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
    const support = async () => ((await offersSupport(house, holder)) ? house.support?.() : undefined)
    server.setRequestHandler(ListToolsRequestSchema, async () => ({
      tools: (await support()) ? SUPPORT_TOOLS : [],
    }))
    server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
      const offered = await support()
      if (!offered) throw new McpError(ErrorCode.InvalidParams, `There is no tool “${params.name}” for you.`)
      const { signal } = c.req.raw
      return callSupport({ house, support: offered, holder }, params.name, params.arguments, signal)
    })
    // Every request stands for itself: nothing is remembered between them.
    const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true })
    await server.connect(transport)
    return transport.handleRequest(c.req.raw)
  })
  // Nothing ever happens here that a client would have to listen for.
  app.all('/mcp', c => c.body(null, 405, { allow: 'POST' }))
  return app
}
