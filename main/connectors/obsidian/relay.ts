// A relay between an agent and an MCP server, for the time of one turn. The agent gets an address on this machine and a token
// that opens nothing else. The server's key stays here, and only the tools that are allowed are called.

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
  /** Headers that each request to the server gets, such as its key. */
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

/** Headers of the agent's request that the server gets. */
const FORWARD = ['accept', 'mcp-session-id', 'mcp-protocol-version', 'last-event-id']
/** Headers of the server's answer that the agent gets. */
const BACK = ['content-type', 'content-length', 'cache-control', 'mcp-session-id', 'mcp-protocol-version']
const MAX_BODY = 4 * 1024 * 1024

export async function startRelay(options: RelayOptions): Promise<McpRelay> {
  const token = randomBytes(24).toString('base64url')
  const agent = await agentFor(options.trust)
  const server = createServer((request, response) => {
    handleRequest(request, response, { ...options, agent, expected: `Bearer ${token}` }).catch(() =>
      reply(response, 502, 'Relay error.'),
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

interface RelayContext extends RelayOptions {
  /** Makes the connections to the server. */
  agent: Dispatcher
  /** The authorization that the agent's requests must have. */
  expected: string
}

async function handleRequest(
  request: IncomingMessage,
  response: ServerResponse,
  context: RelayContext,
): Promise<void> {
  const { method = '', url = '', headers } = request
  if (!/^\/mcp\/?(?:\?|$)/.test(url)) return reply(response, 404, 'Not found.')
  if (!isSameSecret(headers.authorization ?? '', context.expected)) {
    return reply(response, 401, 'Unauthorized.')
  }
  if (method !== 'GET' && method !== 'POST' && method !== 'DELETE') {
    return reply(response, 405, 'Method not allowed.')
  }
  if (method !== 'POST') return forward(request, response, context, method)

  const body = await readBody(request)
  if (!body) return reply(response, 413, 'Request too large.')
  const messages = messagesIn(body)
  if (!messages) return reply(response, 400, 'Not a message of the protocol.')
  const refused = refusal(messages, context)
  if (refused) return reply(response, 200, JSON.stringify(refused), 'application/json')
  // The body is written anew, so that the server can't read anything else in it than what was checked.
  return forward(request, response, context, method, JSON.stringify(messages))
}

/** Compares two secrets in a way whose duration doesn't show how much of them is equal. */
function isSameSecret(one: string, other: string): boolean {
  const first = Buffer.from(one)
  const second = Buffer.from(other)
  return first.length === second.length && timingSafeEqual(first, second)
}

/** Null: the body is too long. */
async function readBody(request: IncomingMessage): Promise<Buffer | null> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request) {
    size += part.length
    if (size <= MAX_BODY) parts.push(part)
  }
  return size <= MAX_BODY ? Buffer.concat(parts) : null
}

function reply(response: ServerResponse, status: number, text: string, type = 'text/plain; charset=utf-8') {
  if (response.headersSent) {
    response.destroy()
    return
  }
  response.writeHead(status, { 'content-type': type }).end(text)
}

/** Sends the agent's request on to the server, and the answer back to the agent. */
async function forward(
  { headers }: IncomingMessage,
  response: ServerResponse,
  { upstream, headers: serverHeaders, agent }: RelayContext,
  method: Dispatcher.HttpMethod,
  body?: string,
): Promise<void> {
  const agentHasLeft = new AbortController()
  response.once('close', () => agentHasLeft.abort())
  const { request } = await import('undici')
  const answer = await request(upstream, {
    method,
    headers: {
      ...pick(headers, FORWARD),
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...serverHeaders,
    },
    body,
    dispatcher: agent,
    signal: agentHasLeft.signal,
  }).catch(() => null)
  if (!answer) return reply(response, 502, 'The MCP server didn’t answer.')
  response.writeHead(answer.statusCode, pick(answer.headers, BACK))
  // A stream may have nothing to say for long, but its client waits for the headers.
  response.flushHeaders()
  await pipeline(answer.body, response).catch(() => response.destroy())
}

const pick = (headers: NodeJS.Dict<string | string[]>, names: readonly string[]) =>
  Object.fromEntries(names.flatMap(name => (headers[name] === undefined ? [] : [[name, headers[name]]])))

// ── Refusals ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** The parts that are read of a message in MCP, which is JSON-RPC. */
interface Message {
  id?: string | number | null
  method?: unknown
  params?: { name?: unknown } | null
}

/** One message, or a batch of them. Null: the body is neither. */
function messagesIn(body: Buffer): Message | Message[] | null {
  const content = jsonIn(body.toString('utf8'))
  return [content].flat().every(isObject) ? (content as Message | Message[]) : null
}

/** The answer in place of the server's, when the messages call a tool that isn't allowed. Null: all of them may pass. */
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
