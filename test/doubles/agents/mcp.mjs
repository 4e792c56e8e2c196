// How an agent uses the MCP servers of its turn: it speaks the real protocol with the real servers. Each runs from its
// first call to the end of the turn.

import { existsSync, readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

const BETWEEN_TRIES_MS = 500

/** `config` is what the agent's command line has: JSON, or the path of a file with it. */
export function mcpServers(config = '{}') {
  const { mcpServers = {} } = JSON.parse(existsSync(config) ? readFileSync(config, 'utf8') : config)
  /** The connections to the servers that run, by the servers' names. */
  const clients = new Map()

  async function start(name) {
    const { Client } = await import('@modelcontextprotocol/sdk/client/index.js')
    const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js')
    const { command, args, env } = mcpServers[name]
    const client = new Client({ name: 'agent', version: '1.0.0' })
    const wholeEnv = { ...process.env, ...env }
    await client.connect(new StdioClientTransport({ command, args, env: wholeEnv, stderr: 'ignore' }))
    return client
  }

  return {
    firstName: Object.keys(mcpServers)[0],

    /**
     * Pen.dev refuses calls for a while after others have closed their session. Agents are told to try again then, and
     * so does this one, for `patienceMs`.
     */
    async call(name, tool, input, patienceMs = 60_000) {
      if (!mcpServers[name]) return { output: `There is no MCP server ${name}.`, failed: true }
      if (!clients.has(name)) clients.set(name, await start(name))

      const patienceEnds = Date.now() + patienceMs
      while (true) {
        const answer = await clients.get(name).callTool({ name: tool, arguments: input })
        const output = answer.content.map(({ text = '' }) => text).join('\n')
        const isRefused = answer.isError && /failed to connect/i.test(output)
        if (!isRefused || Date.now() > patienceEnds) return { output, failed: answer.isError === true }
        await wait(BETWEEN_TRIES_MS)
      }
    },

    close: () => Promise.all([...clients.values()].map(client => client.close())),
  }
}
