// Passes on what an MCP client asks on standard input to the application's own MCP server, and the answers back. Plain
// JavaScript, since clients start it as it lies here: nothing is built.

import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { ErrorCode, ResultSchema } from '@modelcontextprotocol/sdk/types.js'

const VERSION = '1.0.0'
const FOLDER = 'Plovin Arbenza'
const NOT_LISTENING = 'Plovin Arbenza is not listening. Open the app and turn on Settings › MCP server.'
const BROKEN_OFF = 'Plovin Arbenza was closed before it had answered.'

const RELAYED = new Set(['tools/list', 'tools/call', 'resources/list', 'resources/read'])
/** The longest that a timer can wait. A call may wait for a person, or for an agent's whole turn. */
const NO_LIMIT_MS = 2 ** 31 - 1
/** How long saying goodbye may take. */
const LEAVING_MS = 1000

export function defaultUserData(platform = process.platform, env = process.env, home = homedir()) {
  const own = env.PLOVIN_USER_DATA_DIR?.trim()
  if (own) return own
  if (platform === 'win32') return win32.join(env.APPDATA ?? win32.join(home, 'AppData', 'Roaming'), FOLDER)
  if (platform === 'darwin') return posix.join(home, 'Library', 'Application Support', FOLDER)
  return posix.join(env.XDG_CONFIG_HOME || posix.join(home, '.config'), FOLDER)
}

/** Where the application listens, and the token that it wants. */
export function readEndpoint(folder = defaultUserData()) {
  try {
    const { url, token } = JSON.parse(readFileSync(join(folder, 'mcp-endpoint.json'), 'utf8'))
    if (typeof url === 'string' && url && typeof token === 'string' && token) return { url, token }
  } catch {
    // There is none, or no whole one.
  }
  throw new Error(NOT_LISTENING)
}

/** Serves standard input until the client goes. */
export async function startBridge(folder = defaultUserData()) {
  let connection = connect(folder)
  await connection

  async function relay(request, signal) {
    const used = connection
    const { client } = await used.catch(() => ({}))
    try {
      if (client) return await ask(client, request, signal)
    } catch (error) {
      if (signal.aborted || !wasRefused(error)) throw asReceived(error)
    }
    // The application was restarted, or has a new token. Of several requests, the first connects anew.
    if (connection === used) connection = connect(folder)
    const { client: next } = await connection
    return ask(next, request, signal).catch(error => {
      throw asReceived(error)
    })
  }

  const server = new Server(
    { name: 'plovin-arbenza', version: VERSION },
    { capabilities: { tools: {}, resources: {} } },
  )
  server.fallbackRequestHandler = ({ method, params }, { signal }) => {
    if (RELAYED.has(method)) return relay({ method, params }, signal)
    throw Object.assign(new Error('Method not found'), { code: ErrorCode.MethodNotFound })
  }
  await server.connect(new StdioServerTransport())

  /** The application needn't keep the session of a client that is gone. */
  const leave = async () => {
    setTimeout(() => process.exit(), LEAVING_MS)
    const { transport } = await connection.catch(() => ({}))
    await transport?.terminateSession().catch(() => {})
    process.exit()
  }
  for (const event of ['end', 'close']) process.stdin.once(event, leave)
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, leave)
}

async function connect(folder) {
  const { url, token } = readEndpoint(folder)
  const transport = new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers: { Authorization: `Bearer ${token}` } },
    fetch: (address, init) => whole(address, init, transport),
  })
  const client = new Client({ name: 'plovin-mcp-bridge', version: VERSION })
  await client.connect(transport).catch(error => {
    throw isUnreachable(error) ? new Error(NOT_LISTENING) : error
  })
  return { client, transport }
}

const ask = (client, request, signal) =>
  client.request(request, ResultSchema, { timeout: NO_LIMIT_MS, signal })

/** Nothing was carried out: nobody listened there, or the session or the token is no longer known. */
const wasRefused = error => isUnreachable(error) || [401, 404].includes(error.code)

const isUnreachable = error => error.cause?.code === 'ECONNREFUSED'

/** The library puts its own words before those of the application. */
function asReceived({ code, message, data }) {
  const own = `MCP error ${code}: `
  const text = message.startsWith(own) ? message.slice(own.length) : message
  // What isn't the protocol's own is the status of an HTTP answer.
  return Object.assign(new Error(text), { data }, code < 0 && { code })
}

/** The library waits for ever for an answer that breaks off, which it does when the application is closed. */
async function whole(address, init, transport) {
  const response = await fetch(address, init)
  const { id } = init.method === 'POST' ? JSON.parse(init.body) : {}
  if (id === undefined || !response.ok || !response.body) return response
  const error = { code: ErrorCode.ConnectionClosed, message: BROKEN_OFF }
  async function* parts() {
    try {
      yield* response.body
    } catch {
      // The same as an end.
    }
    // A request that has its answer by then doesn't hear this any more.
    setImmediate(() => transport.onmessage?.({ jsonrpc: '2.0', id, error }))
  }
  return new Response(ReadableStream.from(parts()), response)
}
