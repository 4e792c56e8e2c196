// The MCP server inside the application: it passes scripts on to the running one.

import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { ask, attach } from './ask.mjs'

const folder = join(process.argv[2], '../../../..')
const file = join(folder, 'state.json')
const state = () => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {})

if (state().trouble === 'ends') {
  console.error('This version of macOS is too old.')
  process.exit(1)
}

/** The server looks for the application once; without one, or when that has ended, it reaches none anymore. */
let isAttached = await attach(folder, () => {
  isAttached = false
}).then(
  () => true,
  () => false,
)

const TOOLS = {
  async get_app_state() {
    const { document } = state()
    const path = document ?? (await ask(folder, 'path'))
    return [text(`Currently active canvas editor: \`${path}\``)]
  },
  async execute({ input }) {
    const { text: printed, pictures } = await ask(folder, 'run', { input, session: true })
    return [text(printed), ...pictures.map(data => ({ type: 'image', mimeType: 'image/png', data }))]
  },
  read_skill: ({ path = 'SKILL.md' }) => [text(`# ${path}`)],
  get_style: () => refuse('It isn’t for this application.'),
  browser: () => refuse('It isn’t for this application.'),
}
const text = text => ({ type: 'text', text })
const refuse = message => {
  throw new Error(message)
}

const server = new Server({ name: 'pen', version: '1.1.0' }, { capabilities: { tools: {} } })
server.setRequestHandler(ListToolsRequestSchema, () => ({
  tools: Object.keys(TOOLS).map(name => ({ name, inputSchema: { type: 'object' } })),
}))
server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
  const { name, arguments: args = {} } = params
  appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify({ double: 'pen-dev', call: name, args })}\n`)
  const { trouble } = state()
  if (trouble === 'silent') return new Promise(() => {})
  try {
    if (trouble === 'unreachable' || !isAttached) refuse('failed to connect to running app')
    return { content: await TOOLS[name](args) }
  } catch ({ message, code }) {
    const closed = code === 'ENOENT' || code === 'ECONNREFUSED' || code === 'ECONNRESET'
    return { isError: true, content: [text(closed ? 'failed to connect to running app' : message)] }
  }
})

// Whoever has started the server closes its input, and waits until it has ended.
process.stdin.once('end', () => process.exit())
await server.connect(new StdioServerTransport())
if (isAttached) console.error('received client ID: 1')
