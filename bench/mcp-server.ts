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

const CLIENTS = 100
const GOALS = { connected: 100, memory: 200 }

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
setShell(fakeShell(folder))
setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }))
const { url, token } = await applyPrefs({ enabled: true })

async function connected(): Promise<number> {
  const start = performance.now()
  const client = new Client({ name: 'bench', version: '1' })
  const headers = { authorization: `Bearer ${token}` }
  await client.connect(new StreamableHTTPClientTransport(new URL(url!), { requestInit: { headers } }))
  await client.listTools()
  const taken = performance.now() - start
  await client.close()
  return taken
}

const heap = () => {
  globalThis.gc?.()
  return process.memoryUsage().heapUsed
}

const first = await connected()
for (let warm = 0; warm < 10; warm++) await connected()
const before = heap()
const times: number[] = []
while (times.length < CLIENTS) times.push(await connected())
const memory = (heap() - before) / CLIENTS / 1000
const later = times.sort((a, b) => a - b)[CLIENTS >> 1]!
await stopMcpServer()
rmSync(folder, { recursive: true })

const table = [
  ['the first client', `${first.toFixed(0)} ms`, first, GOALS.connected],
  ['each later one', `${later.toFixed(1)} ms`, later, GOALS.connected],
  ['memory of a session', `${memory.toFixed(0)} kB`, memory, GOALS.memory],
] as const
for (const [what, taken, value, goal] of table) {
  console.log(`${value <= goal ? 'ok  ' : 'SLOW'} ${what}: ${taken} (goal ${goal})`)
}
if (table.some(([, , value, goal]) => value > goal)) process.exitCode = 1
