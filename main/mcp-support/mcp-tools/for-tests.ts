// For the tests of what other programs can do: a real client, connected to the whole catalog.

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { expect, onTestFinished } from 'vitest'
import { registerCatalog } from '.'

/** Lists come in an object, since some clients take nothing else. */
function readAnswer(answer: ReturnType<typeof JSON.parse>) {
  expect(answer).toEqual(expect.any(Object))
  expect(answer).not.toBeInstanceOf(Array)
  return Array.isArray(answer.items) ? answer.items : answer
}

export async function testClient(name = 'Claude Code') {
  const server = new McpServer({ name: 'plovin-arbenza', version: '1.2.3' })
  registerCatalog(server)
  const client = new Client({ name, version: '1' })
  const [here, there] = InMemoryTransport.createLinkedPair()
  await Promise.all([server.connect(there), client.connect(here)])
  onTestFinished(() => client.close())
  return {
    client,
    /** What the tool answers; a refusal as "code: message". */
    async call(tool: string, args: Record<string, unknown> = {}, signal?: AbortSignal) {
      const answer = await client.callTool({ name: tool, arguments: args }, undefined, {
        signal,
        timeout: 170_000,
      })
      const [{ text = '' } = {}] = answer.content as { text?: string }[]
      if (!answer.isError) return readAnswer(JSON.parse(text))
      if (!text.startsWith('{')) return text
      const { code, message } = JSON.parse(text).error
      return `${code}: ${message}`
    },
  }
}
