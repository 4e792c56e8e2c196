// A door of our own in front of an MCP server, for the time of one agent turn. The agent gets an address on this machine
// and a token that opens nothing else; the server's key stays here, and only the tools that are allowed are called.

import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pipeline } from 'node:stream/promises'
import type { Dispatcher } from 'undici'
import { jsonIn } from '../../../common/json'
import { isObject } from '../../../common/texts'
import { agentFor, type Trust } from './trust'

export interface RelayOptions {
  /** The MCP server's address. */
  upstream: string
  /** Added to every request there. */
  headers: Record<string, string>
  trust: Trust
  /** The tools that may be called. */
  allow: readonly string[]
  /** The sentence that every refusal of a tool ends with. */
  reason: string
}

export interface McpRelay {
  url: string
  token: string
  close(): void | Promise<void>
}

const FORWARD = ['accept', 'mcp-session-id', 'mcp-protocol-version', 'last-event-id']
const BACK = ['content-type', 'content-length', 'cache-control', 'mcp-session-id', 'mcp-protocol-version']
const MAX_BODY = 4 * 1024 * 1024

export async function startRelay(options: RelayOptions): Promise<McpRelay> {
  const token = randomBytes(24).toString('base64url')
  const agent = await agentFor(options.trust)
  const server = createServer((request, response) => {
    answer(request, response, { ...options, agent, expected: `Bearer ${token}` }).catch(() =>
      say(response, 502, 'Relay error.'),
    )
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  const { port } = server.address() as AddressInfo
  return {
    url: `http://127.0.0.1:${port}/mcp/`,
    token,
    async close() {
      server.close()
      server.closeAllConnections()
      await agent.destroy()
    },
  }
}

interface Door extends RelayOptions {
  agent: Dispatcher
  expected: string
}

async function answer(request: IncomingMessage, response: ServerResponse, door: Door): Promise<void> {
  const { method = '', url = '', headers } = request
  if (!/^\/mcp\/?(?:\?|$)/.test(url)) return say(response, 404, 'Not found.')
  if (!same(headers.authorization ?? '', door.expected)) return say(response, 401, 'Unauthorized.')
  if (method !== 'GET' && method !== 'POST' && method !== 'DELETE') {
    return say(response, 405, 'Method not allowed.')
  }
  if (method !== 'POST') return forward(request, response, door, method)

  const body = await read(request)
  if (!body) return say(response, 413, 'Request too large.')
  const messages = parsed(body)
  if (!messages) return say(response, 400, 'Not a message of the protocol.')
  const refused = refusal(messages, door)
  if (refused) return say(response, 200, JSON.stringify(refused), 'application/json')
  // Written anew: the server can't read anything else in it than what was checked.
  return forward(request, response, door, method, JSON.stringify(messages))
}

function same(given: string, expected: string): boolean {
  const a = Buffer.from(given)
  const b = Buffer.from(expected)
  return a.length === b.length && timingSafeEqual(a, b)
}

/** Null when it is too long; what is too much isn't kept. */
async function read(request: IncomingMessage): Promise<Buffer | null> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request) {
    size += part.length
    if (size <= MAX_BODY) parts.push(part)
  }
  return size <= MAX_BODY ? Buffer.concat(parts) : null
}

function say(response: ServerResponse, status: number, text: string, type = 'text/plain; charset=utf-8') {
  if (response.headersSent) {
    response.destroy()
    return
  }
  response.writeHead(status, { 'content-type': type }).end(text)
}

async function forward(
  { headers }: IncomingMessage,
  response: ServerResponse,
  { upstream, headers: own, agent }: Door,
  method: Dispatcher.HttpMethod,
  body?: string,
): Promise<void> {
  const gone = new AbortController()
  response.once('close', () => gone.abort())
  const { request } = await import('undici')
  const answered = await request(upstream, {
    method,
    headers: {
      ...pick(headers, FORWARD),
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...own,
    },
    body,
    dispatcher: agent,
    signal: gone.signal,
  }).catch(() => null)
  if (!answered) return say(response, 502, 'The MCP server didn’t answer.')
  response.writeHead(answered.statusCode, pick(answered.headers, BACK))
  // A stream may stay silent for long; its client waits for the beginning.
  response.flushHeaders()
  await pipeline(answered.body, response).catch(() => response.destroy())
}

const pick = (headers: NodeJS.Dict<string | string[]>, names: readonly string[]) =>
  Object.fromEntries(names.flatMap(name => (headers[name] === undefined ? [] : [[name, headers[name]]])))

// ── Refusals ─────────────────────────────────────────────────────────────────────────────────────────────────────

interface Message {
  id?: string | number | null
  method?: unknown
  params?: { name?: unknown } | null
}

/** Null: neither a message nor a batch of them. */
function parsed(body: Buffer): Message | Message[] | null {
  const content = jsonIn(body.toString('utf8'))
  return [content].flat().every(isObject) ? (content as Message | Message[]) : null
}

/** What the server would have answered, or null when all of it may pass. */
function refusal(messages: Message | Message[], { allow, reason }: Pick<RelayOptions, 'allow' | 'reason'>) {
  const isRefused = ({ method, params }: Message) =>
    method === 'tools/call' && !allow.includes(params?.name as string)
  const refuse = ({ id = null, params }: Message) => {
    const name = typeof params?.name === 'string' && params.name ? params.name : 'this call'
    const text = `Plovin blocks ${name}: ${reason}`
    return { jsonrpc: '2.0', id, result: { content: [{ type: 'text', text }], isError: true } }
  }
  if (!Array.isArray(messages)) return isRefused(messages) ? refuse(messages) : null
  if (!messages.some(isRefused)) return null
  const error = { code: -32600, message: `Refused with the rest of the batch: ${reason}` }
  return messages
    .filter(({ id }) => id !== undefined)
    .map(message => (isRefused(message) ? refuse(message) : { jsonrpc: '2.0', id: message.id, error }))
}
