// The hosted MCP server. It has no tools yet; whoever connects learns that, and that their authorization is good.

import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import { ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { Hono } from 'hono'
import { holderOf } from '../accounts/callers'
import type { House } from '../house'
import { answerFailures } from '../http/answers'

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
    server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: [] }))
    // Every request stands for itself: nothing is remembered between them.
    const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true })
    await server.connect(transport)
    return transport.handleRequest(c.req.raw)
  })
  // Nothing ever happens here that a client would have to listen for.
  app.all('/mcp', c => c.body(null, 405, { allow: 'POST' }))
  return app
}
