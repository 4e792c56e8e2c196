// Keeps a session for each connected MCP client. This file loads the protocol's library, which takes a quarter of a second, so it
// must only be imported when the server starts.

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
/** Most clients never say that they leave, so a session without requests ends after this time. The client can begin a new one. */
const IDLE_MS = 60 * 60_000

interface Session {
  server: McpServer
  transport: StreamableHTTPServerTransport
  /** How many requests are still open. One of them can be the stream on which the client gets messages. */
  openRequests: number
  idleTimer?: NodeJS.Timeout
}

export interface Sessions {
  /** Lets a session answer a request. False when there is no session with that id. */
  pass(id: string, request: IncomingMessage, response: ServerResponse, body?: unknown): Promise<boolean>
  begin(request: IncomingMessage, response: ServerResponse, body: unknown): Promise<void>
  closeAll(): Promise<void>
}

export function createSessions(port: number): Sessions {
  const sessionsById = new Map<string, Session>()

  // The first client would have to wait for this, so it is done before.
  describeTools().catch(error => console.error('[plovin] The tools for MCP clients:', error))

  async function answer(session: Session, request: IncomingMessage, response: ServerResponse, body: unknown) {
    session.openRequests++
    clearTimeout(session.idleTimer)
    response.on('close', () => {
      session.openRequests--
      if (session.openRequests > 0) return
      session.idleTimer = setTimeout(() => void close(session), IDLE_MS).unref()
    })
    await session.transport.handleRequest(request, response, body)
  }

  return {
    async pass(id, request, response, body) {
      const session = sessionsById.get(id)
      if (session) await answer(session, request, response, body)
      return session !== undefined
    },
    async begin(request, response, body) {
      const server = createSessionServer()
      const transport = new StreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        enableDnsRebindingProtection: true,
        allowedHosts: ['127.0.0.1', 'localhost'].flatMap(host => [host, `${host}:${port}`]),
        onsessioninitialized: id => void sessionsById.set(id, session),
      })
      const session: Session = { server, transport, openRequests: 0 }
      server.server.onclose = () => {
        clearTimeout(session.idleTimer)
        if (transport.sessionId) sessionsById.delete(transport.sessionId)
      }
      await server.connect(transport)
      await answer(session, request, response, body)
    },
    async closeAll() {
      const open = [...sessionsById.values()]
      sessionsById.clear()
      for (const session of open) await close(session)
    },
  }
}

let toolDescriptions: Promise<ListToolsResult> | null = null

/** The list of tools with their schemas. Writing it takes long and it is the same for every client, so it is only done once. */
function describeTools(): Promise<ListToolsResult> {
  toolDescriptions ??= askCatalogServer()
  return toolDescriptions
}

/** Lets the library write the list: asks a server for it that nobody else is connected to. */
async function askCatalogServer(): Promise<ListToolsResult> {
  const [clientTransport, serverTransport] = InMemoryTransport.createLinkedPair()
  await catalogServer().connect(serverTransport)
  const client = new Client({ name: 'plovin-arbenza', version: '1' })
  await client.connect(clientTransport)
  const tools = await client.listTools()
  await client.close()
  return tools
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

/** Ends the session's streams, and cancels the calls that its client still waits for. */
async function close({ server }: Session): Promise<void> {
  await server.close().catch(() => {})
}
