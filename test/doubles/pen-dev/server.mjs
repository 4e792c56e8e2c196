// The MCP server that comes with Pen.dev: agents start it, and it passes their scripts on to the running application.
// It has the tools of the real one, but of its guides only a headline each, and two tools that only refuse.

import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { ask, beginSession } from './ask.mjs'

/** Where the application is installed: the server lies below, in resources/app.asar.unpacked/out. */
const folder = join(process.argv[2], '../../../..')

const NOT_REACHED = 'failed to connect to running app'

/** What the test wants of it: `PenDevState` in `index.ts`. */
function readState() {
  const file = join(folder, 'state.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}

if (readState().trouble === 'ends') {
  console.error('This version of macOS is too old.')
  process.exit(1)
}

/** Like the real one, it looks for the application only at its start. When that ends, it never finds another. */
let isAttached = await beginSession(folder, () => {
  isAttached = false
}).then(
  () => true,
  () => false,
)

const textPart = text => ({ type: 'text', text })

const refuse = message => {
  throw new Error(message)
}

const TOOLS = {
  async get_app_state() {
    const { document } = readState()
    const path = document ?? (await ask(folder, 'path'))
    return [textPart(`Currently active canvas editor: \`${path}\``)]
  },
  async execute({ input }) {
    const { text, pictures } = await ask(folder, 'run', { input, session: true })
    return [textPart(text), ...pictures.map(data => ({ type: 'image', mimeType: 'image/png', data }))]
  },
  read_skill: ({ path = 'SKILL.md' }) => [textPart(`# ${path}`)],
  get_style: () => refuse('It isn’t for this application.'),
  browser: () => refuse('It isn’t for this application.'),
}

const server = new Server({ name: 'pen', version: '1.1.0' }, { capabilities: { tools: {} } })
server.setRequestHandler(ListToolsRequestSchema, () => ({
  tools: Object.keys(TOOLS).map(name => ({ name, inputSchema: { type: 'object' } })),
}))
server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
  const { name, arguments: args = {} } = params
  appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify({ double: 'pen-dev', call: name, args })}\n`)
  const { trouble } = readState()
  if (trouble === 'silent') return new Promise(() => {})
  try {
    if (trouble === 'unreachable' || !isAttached) refuse(NOT_REACHED)
    return { content: await TOOLS[name](args) }
  } catch ({ message, code }) {
    const hasEnded = code === 'ENOENT' || code === 'ECONNREFUSED' || code === 'ECONNRESET'
    return { isError: true, content: [textPart(hasEnded ? NOT_REACHED : message)] }
  }
})

// Whoever has started the server closes its input, and waits until it has ended.
process.stdin.once('end', () => process.exit())
await server.connect(new StdioServerTransport())
if (isAttached) console.error('received client ID: 1')
