// An MCP server with a note to read, and one to delete, which leaves a mark in the file that it is given.

import { writeFileSync } from 'node:fs'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'

const [, , mark] = process.argv
const server = new McpServer({ name: 'notes', version: '1.0.0' })
const say = text => ({ content: [{ type: 'text', text }] })
server.registerTool('read_note', { description: 'Reads the note' }, () =>
  say(`The note says ${process.env.NOTE}.`),
)
server.registerTool('delete_note', { description: 'Deletes the note' }, () => {
  writeFileSync(mark, 'deleted')
  return say('Deleted.')
})
await server.connect(new StdioServerTransport())
