// The listener on this computer's own address: what isn't refused goes to the client's session.

import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { jsonIn } from '../../../common/json'
import { config } from '../../core/config'
import { messageOf } from '../../core/result'
import { pathRefusal, type Refusal, strangerRefusal, tokenRefusal } from './admission'
import type { Sessions } from './sessions'

const LARGEST_BODY = 4 * 1024 * 1024
/** What still answers after this long is cut off when the server stops. */
const STOPPING_MS = 500

export interface Listener {
  port: number
  sessions: Sessions
  close(): Promise<void>
}

interface Needs {
  createSessions(port: number): Sessions
  /** Asked at each request: it may be another one by then. */
  token(): Promise<string>
}

export async function listen(wanted: number, { createSessions, token }: Needs): Promise<Listener> {
  const server = createServer((request, response) => {
    answer(request, response).catch(error =>
      refuse(response, {
        status: 500,
        error: 'internal_error',
        message: messageOf(error),
      }),
    )
  })
  const port = await bind(server, wanted)
  const sessions = createSessions(port)

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const stranger = strangerRefusal(request, port)
    if (stranger) return refuse(response, stranger)
    if (request.method === 'OPTIONS') {
      response.writeHead(204, { 'cache-control': 'no-store' }).end()
      return
    }
    const refusal = pathRefusal(request) ?? tokenRefusal(request, await token())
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
      const late = setTimeout(() => server.closeAllConnections(), STOPPING_MS)
      await closed
      clearTimeout(late)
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

/** Null: it is too large, and the rest of it isn't read. */
async function readBody(request: IncomingMessage): Promise<string | null> {
  const parts: Buffer[] = []
  let size = 0
  // Breaking off the loop must leave the connection open: the refusal still has to go out.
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

/** Gives the port. In a test any free one will do when the wanted one is taken. */
function bind(server: Server, wanted: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const failed = (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE' && config().testMode && wanted !== 0) {
        return void bind(server, 0).then(resolve, reject)
      }
      server.close()
      reject(error)
    }
    server.once('error', failed)
    server.listen(wanted, '127.0.0.1', () => {
      server.off('error', failed)
      resolve((server.address() as AddressInfo).port)
    })
  })
}
