// The MCP server inside the application.

import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

const file = join(process.argv[2], '../../../..', 'state.json')
const state = () => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {})

if (state().trouble === 'ends') {
  console.error('This version of macOS is too old.')
  process.exit(1)
}

const TOOLS = ['get_app_state', 'execute', 'read_skill', 'get_style', 'browser']

const server = new Server({ name: 'pen', version: '1.1.0' }, { capabilities: { tools: {} } })
server.setRequestHandler(ListToolsRequestSchema, () => ({
  tools: TOOLS.map(name => ({ name, inputSchema: { type: 'object' } })),
}))
server.setRequestHandler(CallToolRequestSchema, ({ params }) => {
  const { document = null, trouble } = state()
  if (trouble === 'silent') return new Promise(() => {})
  if (trouble === 'unreachable') return refuse('failed to connect to running app')
  if (params.name !== 'get_app_state') return refuse(`${params.name} isn’t played yet`)
  if (!document) return refuse('A file needs to be open in the editor to perform this action.')
  return { content: [{ type: 'text', text: `Currently active canvas editor: \`${document}\`` }] }
})
const refuse = text => ({ isError: true, content: [{ type: 'text', text }] })

await server.connect(new StdioServerTransport())
console.error('received client ID: 1')
