// GitHub's MCP server, as far as the application asks it: whose token this is.

import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import type { Hono } from 'hono'
import type { GitHubState } from './state'

/**
 * Server and transport are made anew for each request, so nothing is kept between calls and the
 * client needs no session.
 */
export function addMcp(app: Hono, state: GitHubState): void {
  app.all('/', async c => {
    if (!state.accepts(c.req.header('authorization')?.replace(/^Bearer /i, ''))) return c.body(null, 401)
    const server = new McpServer({ name: 'github', version: '1' })
    server.registerTool('get_me', { description: 'Who the token belongs to.' }, () => ({
      content: [{ type: 'text', text: JSON.stringify({ login: state.user.login }) }],
    }))
    const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true })
    await server.connect(transport)
    // Reading the text uses up the request's body, so the transport is handed the parsed content.
    // An empty body isn't parsed, as that would throw.
    const text = await c.req.text()
    return transport.handleRequest(c.req.raw, { parsedBody: text && JSON.parse(text) })
  })
}
