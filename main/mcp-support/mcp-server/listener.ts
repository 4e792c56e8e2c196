// The HTTP server of the application's own MCP server. It refuses requests that aren't allowed, and hands the others to the session
// of their client.

import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { jsonIn } from '../../../common/json'
import { config } from '../../core/config'
import { messageOf } from '../../core/result'
import { type Refusal, refuseStranger, refuseWrongPath, refuseWrongToken } from './admission'
import type { Sessions } from './sessions'

const LARGEST_BODY = 4 * 1024 * 1024
/** When the server stops, answers that aren't finished after this time are cut off. */
const STOPPING_MS = 500

export interface Listener {
  port: number
  sessions: Sessions
  close(): Promise<void>
}

interface ListenerParts {
  createSessions(port: number): Sessions
  /** The token that counts. It is asked for at each request, since it may change. */
  token(): Promise<string>
}

export async function listen(
  wantedPort: number,
  { createSessions, token }: ListenerParts,
): Promise<Listener> {
  const server = createServer((request, response) => {
    answer(request, response).catch(error =>
      refuse(response, {
        status: 500,
        error: 'internal_error',
        message: messageOf(error),
      }),
    )
  })
  const port = await bind(server, wantedPort)
  const sessions = createSessions(port)

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const stranger = refuseStranger(request, port)
    if (stranger) return refuse(response, stranger)
    if (request.method === 'OPTIONS') {
      response.writeHead(204, { 'cache-control': 'no-store' }).end()
      return
    }

    const refusal = refuseWrongPath(request) ?? refuseWrongToken(request, await token())
    if (refusal) return refuse(response, refusal)

    const id = request.headersDistinct['mcp-session-id']?.[0]
    if (request.method === 'POST') return post(request, response, id)
    const isOfSession = request.method === 'GET' || request.method === 'DELETE'
    if (isOfSession && id && (await sessions.pass(id, request, response))) return
    refuse(response, WRONG_METHOD)
  }

  async function post(request: IncomingMessage, response: ServerResponse, id?: string): Promise<void> {
    const text = await readBody(request)
    if (text === null) return refuse(response, TOO_LARGE)
    // An empty body is null, which the library refuses in its own words.
    const body = jsonIn(text.trim() || 'null')
    if (body === undefined) return refuse(response, NO_JSON)
    if (id) {
      if (!(await sessions.pass(id, request, response, body))) refuse(response, NO_SESSION)
    } else if (isInitialize(body)) {
      await sessions.begin(request, response, body)
    } else {
      refuse(response, NOT_INITIALIZED)
    }
  }

  return {
    port,
    sessions,
    async close() {
      const closed = new Promise(resolve => server.close(resolve))
      await sessions.closeAll()
      const cutOffTimer = setTimeout(() => server.closeAllConnections(), STOPPING_MS)
      await closed
      clearTimeout(cutOffTimer)
    },
  }
}

const NO_JSON: Refusal = { status: 400, error: 'invalid_json', message: 'The body is not JSON.' }
const NO_SESSION: Refusal = {
  status: 404,
  error: 'session_not_found',
  message: 'Unknown MCP session. Initialize again.',
}
const NOT_INITIALIZED: Refusal = {
  status: 400,
  error: 'session_required',
  message: 'Initialize a session first.',
}
const WRONG_METHOD: Refusal = {
  status: 405,
  error: 'method_not_allowed',
  message: 'Use POST (and GET/DELETE with a session).',
}
const TOO_LARGE: Refusal = {
  status: 413,
  error: 'too_large',
  message: 'A request may have 4 MB at most.',
  headers: { connection: 'close' },
}

function refuse(response: ServerResponse, { status, error, message, headers }: Refusal): void {
  if (response.headersSent) return
  response.writeHead(status, {
    'content-type': 'application/json',
    'cache-control': 'no-store',
    ...headers,
  })
  response.end(JSON.stringify({ error, message }))
}

/** Null when the body is too large. The rest of it isn't read then. */
async function readBody(request: IncomingMessage): Promise<string | null> {
  const parts: Buffer[] = []
  let size = 0
  // Without this option, leaving the loop early would close the connection, and the refusal couldn't be sent.
  for await (const part of request.iterator({ destroyOnReturn: false })) {
    size += part.length
    if (size > LARGEST_BODY) return null
    parts.push(part)
  }
  return Buffer.concat(parts).toString()
}

const isInitialize = (body: unknown): boolean =>
  Array.isArray(body)
    ? body.some(isInitialize)
    : (body as { method?: unknown } | null)?.method === 'initialize'

/** Answers the port that the server listens on. In test mode, that is any free port when the wanted one is taken. */
function bind(server: Server, wantedPort: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const failed = (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE' && config().testMode && wantedPort !== 0) {
        return void bind(server, 0).then(resolve, reject)
      }
      server.close()
      reject(error)
    }
    server.once('error', failed)
    server.listen(wantedPort, '127.0.0.1', () => {
      server.off('error', failed)
      resolve((server.address() as AddressInfo).port)
    })
  })
}
