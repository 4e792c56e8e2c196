// How soon another program on this computer is connected to the application's MCP server and knows its tools, and what its
// session keeps in memory. `node --expose-gc bench/run.mjs mcp-server`

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { loadConfig, setConfig } from '../main/core/config'
import { fakeShell } from '../main/core/for-tests/fake-shell'
import { setShell } from '../main/core/shell'
import { applyPrefs, stopMcpServer } from '../main/mcp-support/mcp-server/server'
import { median, reportFigure, timed } from './figures'

const CLIENTS = 100
const CONNECTED_GOAL_MS = 100
/** Of each session. */
const MEMORY_GOAL_KB = 200

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
setShell(fakeShell(folder))
setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }))
const { url, token } = await applyPrefs({ enabled: true })

/** How long a new client takes until it knows the tools. */
async function timeToConnect(): Promise<number> {
  const client = new Client({ name: 'bench', version: '1' })
  const headers = { authorization: `Bearer ${token}` }
  const ms = await timed(async () => {
    await client.connect(new StreamableHTTPClientTransport(new URL(url!), { requestInit: { headers } }))
    await client.listTools()
  })
  await client.close()
  return ms
}

/** In bytes, without what is no longer needed. */
const memoryInUse = () => {
  globalThis.gc?.()
  return process.memoryUsage().heapUsed
}

const firstMs = await timeToConnect()
// Some more fill the caches, which would otherwise count as memory of the sessions.
for (let count = 0; count < 10; count++) await timeToConnect()

const memoryBefore = memoryInUse()
const times: number[] = []
while (times.length < CLIENTS) times.push(await timeToConnect())
const sessionKb = (memoryInUse() - memoryBefore) / CLIENTS / 1000
const laterMs = median(times)
await stopMcpServer()
rmSync(folder, { recursive: true })

reportFigure('the first client', {
  value: firstMs,
  shown: `${firstMs.toFixed(0)} ms`,
  goal: CONNECTED_GOAL_MS,
})
reportFigure('each later one', {
  value: laterMs,
  shown: `${laterMs.toFixed(1)} ms`,
  goal: CONNECTED_GOAL_MS,
})
reportFigure('memory of a session', {
  value: sessionKb,
  shown: `${sessionKb.toFixed(0)} kB`,
  goal: MEMORY_GOAL_KB,
})
