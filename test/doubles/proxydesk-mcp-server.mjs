// The MCP server that its maker offers for Nginx Proxy Manager. It lists a few of the real one's tools, but whichever
// is called, it only signs in with the login in its environment, and answers with how many hosts there are: always the
// same numbers.

import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

const TOOLS = ['npm_get_reports_hosts', 'npm_list_proxy_hosts', 'npm_create_proxy_host']

/** State: `trouble` (an error that it prints in place of starting). */
export default async function proxydesk({ state }) {
  const { trouble } = state.get()
  if (trouble) {
    console.error(trouble)
    return 1
  }

  const server = new Server({ name: 'proxydesk', version: '1.2.0' }, { capabilities: { tools: {} } })
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: TOOLS.map(name => ({ name, inputSchema: { type: 'object' } })),
  }))
  server.setRequestHandler(CallToolRequestSchema, async () => {
    const status = await signIn()
    const text =
      status === 200
        ? JSON.stringify({ proxy: 3, redirection: 1, stream: 0, dead: 0 })
        : `Authentication failed (${status})`
    return { isError: status !== 200, content: [{ type: 'text', text }] }
  })

  const connectionClosed = new Promise(resolve => {
    server.onclose = resolve
  })
  await server.connect(new StdioServerTransport())
  await connectionClosed
}

/** Answers the HTTP status. */
async function signIn() {
  const { NPM_BASE_URL, NPM_EMAIL, NPM_PASSWORD } = process.env
  const { status } = await fetch(`${NPM_BASE_URL}/api/tokens`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ identity: NPM_EMAIL, secret: NPM_PASSWORD }),
  })
  return status
}
