// Passes on what an MCP client asks on standard input to the application's own MCP server, and the answers back. Plain
// JavaScript, since clients start it as it lies here: nothing is built. It does without the protocol's library, which takes most
// of its start: Codex gives its model the tools that are there after a second, and on a busy computer ours came too late.

import { readFileSync } from 'node:fs'
import { request } from 'node:http'
import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { createInterface } from 'node:readline'

const VERSION = '1.0.0'
const FOLDER = 'Plovin Arbenza'
const NOT_LISTENING = 'Plovin Arbenza is not listening. Open the app and turn on Settings › MCP server.'
const BROKEN_OFF = 'Plovin Arbenza was closed before it had answered.'

const PROTOCOLS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05', '2024-10-07']
const RELAYED = new Set(['tools/list', 'tools/call', 'resources/list', 'resources/read'])
const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603
/** How long saying goodbye may take. */
const LEAVING_MS = 1000

/** Nothing was carried out: nobody listened there, or the session or the token is no longer known. */
class Refused extends Error {}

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

  async function relay(message, signal) {
    const used = connection
    const open = await used.catch(() => null)
    try {
      if (open) return await send(open, message, signal)
    } catch (error) {
      if (!(error instanceof Refused)) throw error
    }
    // The application was restarted, or has a new token. Of several requests, the first connects anew.
    if (connection === used) connection = connect(folder)
    return send(await connection, message, signal)
  }

  const answers = {
    initialize: ({ protocolVersion }) => ({
      protocolVersion: PROTOCOLS.includes(protocolVersion) ? protocolVersion : PROTOCOLS[0],
      capabilities: { tools: {}, resources: {} },
      serverInfo: { name: 'plovin-arbenza', version: VERSION },
    }),
    ping: () => ({}),
  }
  const calls = new Map()

  async function answer(message) {
    const { id, method, params = {} } = message
    if (Object.hasOwn(answers, method)) return { result: answers[method](params) }
    if (!RELAYED.has(method)) return { error: { code: METHOD_NOT_FOUND, message: 'Method not found' } }
    const call = new AbortController()
    calls.set(id, call)
    try {
      return await relay(message, call.signal)
    } catch (error) {
      return call.signal.aborted ? null : { error: { code: INTERNAL_ERROR, message: error.message } }
    } finally {
      calls.delete(id)
    }
  }

  async function take(message) {
    const { id, method, params } = message
    if (method === 'notifications/cancelled') {
      const call = calls.get(params?.requestId)
      if (call) await connection.then(open => send(open, message)).catch(() => {})
      call?.abort()
    }
    if (id === undefined || !method) return
    const answered = await answer(message)
    if (answered) process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...answered })}\n`)
  }

  /** The application needn't keep the session of a client that is gone. */
  const leave = async () => {
    setTimeout(() => process.exit(), LEAVING_MS)
    await connection.then(open => send(open, null)).catch(() => {})
    process.exit()
  }
  createInterface({ input: process.stdin })
    .on('line', line => {
      const message = parsed(line)
      if (message) void take(message)
    })
    .once('close', leave)
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, leave)
}

async function connect(folder) {
  const endpoint = readEndpoint(folder)
  const params = {
    protocolVersion: PROTOCOLS[0],
    capabilities: {},
    clientInfo: { name: 'plovin-mcp-bridge', version: VERSION },
  }
  const headers = {}
  const { result } = await send({ ...endpoint, headers }, { id: 'begin', method: 'initialize', params })
  const open = { ...endpoint, headers: { ...headers, 'mcp-protocol-version': result.protocolVersion } }
  await send(open, { method: 'notifications/initialized' })
  return open
}

/** Gives the result or the error that a request is answered with. Without a message it ends the session. */
function send({ url, token, headers }, message, signal) {
  return new Promise((resolve, reject) => {
    const options = {
      method: message ? 'POST' : 'DELETE',
      headers: {
        authorization: `Bearer ${token}`,
        accept: 'application/json, text/event-stream',
        'content-type': 'application/json',
        ...headers,
      },
      signal,
    }
    const asked = request(url, options, response => {
      const { statusCode, headers: told } = response
      if (told['mcp-session-id']) headers['mcp-session-id'] = told['mcp-session-id']
      let text = ''
      response.setEncoding('utf8')
      response.on('data', piece => {
        text += piece
      })
      // What breaks off is closed, too.
      response.on('error', () => {})
      response.on('close', () => {
        // One message, or a stream of events.
        const messages = [text, ...text.split('\n').map(line => line.replace(/^data:/, ''))].map(parsed)
        const answer = messages.find(each => each && (each.result || each.error))
        if (statusCode >= 400) {
          const why = answer?.error?.message ?? `Plovin Arbenza answered with status ${statusCode}.`
          reject([401, 404].includes(statusCode) ? new Refused(why) : new Error(why))
        } else if (answer) {
          resolve({ result: answer.result, error: answer.error })
        } else if (message?.id === undefined) {
          resolve({})
        } else {
          reject(new Error(BROKEN_OFF))
        }
      })
    })
    asked.on('error', ({ code }) =>
      reject(code === 'ECONNREFUSED' ? new Refused(NOT_LISTENING) : new Error(BROKEN_OFF)),
    )
    asked.end(message ? JSON.stringify({ jsonrpc: '2.0', ...message }) : undefined)
  })
}

/** Null when it is no message. */
function parsed(line) {
  try {
    return JSON.parse(line)
  } catch {
    return null
  }
}
