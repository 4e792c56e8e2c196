// The MCP servers of a turn, as an agent uses them: each runs from its first call to the end of the turn.

import { existsSync, readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

/** `config` is what the command line has: JSON, or a file with it. */
export function mcpServers(config = '{}') {
  const { mcpServers = {} } = JSON.parse(existsSync(config) ? readFileSync(config, 'utf8') : config)
  const clients = new Map()

  async function start(name) {
    const { Client } = await import('@modelcontextprotocol/sdk/client/index.js')
    const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js')
    const { command, args, env } = mcpServers[name]
    const client = new Client({ name: 'agent', version: '1.0.0' })
    const inherited = { ...process.env, ...env }
    await client.connect(new StdioClientTransport({ command, args, env: inherited, stderr: 'ignore' }))
    return client
  }

  return {
    /** The first one, when the step doesn't say which. */
    first: Object.keys(mcpServers)[0],
    /** Pen.dev refuses calls for a while after others have closed their session: agents are told to try again. */
    async call(name, tool, input, patienceMs = 60_000) {
      if (!mcpServers[name]) return { output: `There is no MCP server ${name}.`, failed: true }
      if (!clients.has(name)) clients.set(name, await start(name))
      for (const until = Date.now() + patienceMs; ; await wait(500)) {
        const answer = await clients.get(name).callTool({ name: tool, arguments: input })
        const output = answer.content.map(({ text = '' }) => text).join('\n')
        const isRefused = answer.isError && /failed to connect/i.test(output)
        if (!isRefused || Date.now() > until) return { output, failed: answer.isError === true }
      }
    },
    close: () => Promise.all([...clients.values()].map(client => client.close())),
  }
}
