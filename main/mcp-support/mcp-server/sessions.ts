// The clients that are connected, each with an MCP server object of its own. This loads the protocol's library, which takes a
// quarter of a second: only a server that is started may need it.

import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { ListToolsRequestSchema, type ListToolsResult } from '@modelcontextprotocol/sdk/types.js'
import { shell } from '../../core/shell'
import { registerCatalog } from '../mcp-tools'

const INSTRUCTIONS = 'Plovin Arbenza on this computer. Approving a gate always asks the person in the app.'
/** Most clients never say that they are gone. One that comes back later begins anew. */
const IDLE_MS = 60 * 60_000

interface Session {
  server: McpServer
  transport: StreamableHTTPServerTransport
  /** Requests that are being answered, and the stream that the client listens to. */
  open: number
  leaving?: NodeJS.Timeout
}

export interface Sessions {
  /** False: there is no such session. */
  pass(id: string, request: IncomingMessage, response: ServerResponse, body?: unknown): Promise<boolean>
  begin(request: IncomingMessage, response: ServerResponse, body: unknown): Promise<void>
  closeAll(): Promise<void>
}

export function createSessions(port: number): Sessions {
  const all = new Map<string, Session>()
  // Before the first client asks, which then needn't wait for it.
  describeTools().catch(error => console.error('[plovin] The tools for MCP clients:', error))

  async function answer(session: Session, request: IncomingMessage, response: ServerResponse, body: unknown) {
    session.open++
    clearTimeout(session.leaving)
    response.on('close', () => {
      if (--session.open === 0) session.leaving = setTimeout(() => void close(session), IDLE_MS).unref()
    })
    await session.transport.handleRequest(request, response, body)
  }

  return {
    async pass(id, request, response, body) {
      const session = all.get(id)
      if (session) await answer(session, request, response, body)
      return session !== undefined
    },
    async begin(request, response, body) {
      const server = createSessionServer()
      const transport = new StreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        enableDnsRebindingProtection: true,
        allowedHosts: ['127.0.0.1', 'localhost'].flatMap(host => [host, `${host}:${port}`]),
        onsessioninitialized: id => void all.set(id, session),
      })
      const session: Session = { server, transport, open: 0 }
      server.server.onclose = () => {
        clearTimeout(session.leaving)
        if (transport.sessionId) all.delete(transport.sessionId)
      }
      await server.connect(transport)
      await answer(session, request, response, body)
    },
    async closeAll() {
      const open = [...all.values()]
      all.clear()
      for (const session of open) await close(session)
    },
  }
}

let described: Promise<ListToolsResult> | null = null

/** Writing the tools' schemas takes longer than all else that a client needs, and they are the same for everybody. */
function describeTools(): Promise<ListToolsResult> {
  described ??= (async () => {
    const [here, there] = InMemoryTransport.createLinkedPair()
    await catalogServer().connect(there)
    const client = new Client({ name: 'plovin-arbenza', version: '1' })
    await client.connect(here)
    const tools = await client.listTools()
    await client.close()
    return tools
  })()
  return described
}

function createSessionServer(): McpServer {
  const server = catalogServer()
  server.server.setRequestHandler(ListToolsRequestSchema, describeTools)
  return server
}

function catalogServer(): McpServer {
  const server = new McpServer(
    { name: 'plovin-arbenza', version: shell().app.version || '0.0.0' },
    { instructions: INSTRUCTIONS },
  )
  registerCatalog(server)
  return server
}

/** Ends its streams, and takes back what its client still waits for. */
async function close({ server }: Session): Promise<void> {
  await server.close().catch(() => {})
}
