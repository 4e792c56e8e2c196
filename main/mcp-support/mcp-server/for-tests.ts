// For the tests of the MCP server: it runs, somebody is signed in, and clients connect as those of other makers do.

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { onTestFinished } from 'vitest'
import { testServices } from '../../session/for-tests'
import type { McpServerStatus } from '../records'
import { applyPrefs, stopMcpServer } from './server'
import { setBridgeProgram } from './stdio'

export async function testMcpServer() {
  const services = await testServices()
  services.settings({ PLOVIN_USER_DATA_DIR: services.userData })
  setBridgeProgram(join(import.meta.dirname, '../../../bridge-tool/mcp-bridge.mjs'))
  // Both clean-ups are registered before the server starts in the last line, so they also run when
  // starting it fails.
  onTestFinished(async () => void (await applyPrefs({ enabled: false })))
  onTestFinished(stopMcpServer)
  return { ...services, status: await applyPrefs({ enabled: true, port: await freePort() }) }
}

/**
 * Port 0 lets the system choose a free port. Closing is awaited, so that the port is released
 * again before the MCP server tries to listen there.
 */
export async function freePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  await new Promise(resolve => server.close(resolve))
  return port
}

/**
 * Needs the status of a running server, as there is no `url` to connect to otherwise. The token
 * goes along as a header with the requests, and a client that is refused makes this reject. The
 * client is closed when the test ends.
 */
export async function connectClient({ url, token }: McpServerStatus): Promise<Client> {
  const client = new Client({ name: 'an assistant', version: '1' })
  const headers = { authorization: `Bearer ${token}` }
  await client.connect(new StreamableHTTPClientTransport(new URL(url!), { requestInit: { headers } }))
  onTestFinished(() => client.close())
  return client
}
