// Gemini CLI gives its newer models no list of steps, unless it is switched on in settings that belong to the user or to the
// computer's administrator. So each turn brings one along, as a small MCP server.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { McpServer } from '../program/mcp-servers'

const NAME = 'steps'
const TOOL = 'write_todos'

/** The tool's name in Gemini CLI. It takes the same arguments as Claude Code's TodoWrite. */
export const STEPS_TOOL = `mcp_plovin-${NAME}_${TOOL}`

const text = { type: 'string' }
const status = { enum: ['pending', 'in_progress', 'completed'] }
const todo = { type: 'object', properties: { content: text, status }, required: ['content', 'status'] }
const TOOL_DESCRIPTION = {
  name: TOOL,
  description: 'Shows the steps of your work to the user. Send the whole list each time.',
  inputSchema: {
    type: 'object',
    properties: { todos: { type: 'array', items: todo } },
    required: ['todos'],
  },
}

/** The server's program. It keeps nothing, because whoever follows the turn reads the steps from the calls themselves. */
const PROGRAM = `
const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion, capabilities: { tools: {} }, serverInfo: { name: '${NAME}', version: '1.0.0' },
  }),
  ping: () => ({}),
  'tools/list': () => ({ tools: [${JSON.stringify(TOOL_DESCRIPTION)}] }),
  'tools/call': () => ({ content: [{ type: 'text', text: 'The user sees them.' }] }),
}
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line)
  if (id === undefined) return
  const answer = answers[method]
  const outcome = answer ? { result: answer(params) } : { error: { code: -32601, message: 'Method not found' } }
  console.log(JSON.stringify({ jsonrpc: '2.0', id, ...outcome }))
})
`

/** Writes the server into the turn's temporary folder, and answers how to start it. */
export async function stepsServer(folder: string): Promise<Record<string, McpServer>> {
  const program = join(folder, 'steps.cjs')
  await writeFile(program, PROGRAM, { mode: 0o600 })
  return { [NAME]: { type: 'stdio', command: process.execPath, args: [program] } }
}

/** The rule that allows the tool, in the form in which the stages write theirs. */
export const STEPS_RULE = `mcp__${NAME}__${TOOL}`
