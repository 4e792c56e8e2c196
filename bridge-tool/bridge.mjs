// Connects MCP clients that can only start a program to the application's own MCP server. It passes on the client's requests from
// standard input, and the answers back.
//
// Clients start this file as it is, so it is plain JavaScript. It does without the protocol's library, because loading that takes long:
// Codex only gives its model the tools that are there within a second, and on a busy computer ours came too late.

import { readFileSync } from 'node:fs'
import { request } from 'node:http'
import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { createInterface } from 'node:readline'

const VERSION = '1.0.0'
const FOLDER = 'Plovin Arbenza'
const NOT_LISTENING = 'Plovin Arbenza is not listening. Open the app and turn on Settings › MCP server.'
const BROKEN_OFF = 'Plovin Arbenza was closed before it had answered.'

/** The versions of the protocol that are supported, the newest first. */
const PROTOCOLS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05', '2024-10-07']
/** The requests that the application answers. */
const RELAYED = new Set(['tools/list', 'tools/call', 'resources/list', 'resources/read'])
const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603
/** How long ending the session may take, once the client is gone. */
const LEAVING_MS = 1000

/**
 * The application hasn't carried out the request: it isn't running, or doesn't know the session or the token any more. So the request
 * can safely be sent again.
 */
class Refused extends Error {}

/** The folder in which the application keeps its files. */
export function defaultUserData(platform = process.platform, env = process.env, home = homedir()) {
  const chosenFolder = env.PLOVIN_USER_DATA_DIR?.trim()
  if (chosenFolder) return chosenFolder
  if (platform === 'win32') return win32.join(env.APPDATA ?? win32.join(home, 'AppData', 'Roaming'), FOLDER)
  if (platform === 'darwin') return posix.join(home, 'Library', 'Application Support', FOLDER)
  return posix.join(env.XDG_CONFIG_HOME || posix.join(home, '.config'), FOLDER)
}

/** The address at which the application listens, and the token for it. The application writes this file while its server runs. */
export function readEndpoint(folder = defaultUserData()) {
  try {
    const { url, token } = JSON.parse(readFileSync(join(folder, 'mcp-endpoint.json'), 'utf8'))
    if (typeof url === 'string' && url && typeof token === 'string' && token) return { url, token }
  } catch {
    // The file isn't there, or isn't complete.
  }
  throw new Error(NOT_LISTENING)
}

/** Answers the client's requests until it closes standard input. */
export async function startBridge(folder = defaultUserData()) {
  let connection = connect(folder)
  await connection

  async function relay(message, signal) {
    const firstConnection = connection
    const session = await firstConnection.catch(() => null)
    try {
      if (session) return await send(session, message, signal)
    } catch (error) {
      if (!(error instanceof Refused)) throw error
    }
    // The application was restarted, or has a new token. When several requests notice that, only the first one connects anew.
    if (connection === firstConnection) connection = connect(folder)
    return send(await connection, message, signal)
  }

  /** Requests that are answered here, without the application. */
  const answers = {
    initialize: ({ protocolVersion }) => ({
      protocolVersion: PROTOCOLS.includes(protocolVersion) ? protocolVersion : PROTOCOLS[0],
      capabilities: { tools: {}, resources: {} },
      serverInfo: { name: 'plovin-arbenza', version: VERSION },
    }),
    ping: () => ({}),
  }
  /** For each request that the application is answering: what cancels it, by the request's id. */
  const runningCalls = new Map()

  async function answer(message) {
    const { id, method, params = {} } = message
    if (Object.hasOwn(answers, method)) return { result: answers[method](params) }
    if (!RELAYED.has(method)) return { error: { code: METHOD_NOT_FOUND, message: 'Method not found' } }
    const call = new AbortController()
    runningCalls.set(id, call)
    try {
      return await relay(message, call.signal)
    } catch (error) {
      return call.signal.aborted ? null : { error: { code: INTERNAL_ERROR, message: error.message } }
    } finally {
      runningCalls.delete(id)
    }
  }

  async function handle(message) {
    const { id, method, params } = message
    if (method === 'notifications/cancelled') {
      const call = runningCalls.get(params?.requestId)
      if (call) await connection.then(session => send(session, message)).catch(() => {})
      call?.abort()
    }
    if (id === undefined || !method) return
    const outcome = await answer(message)
    if (outcome) process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...outcome })}\n`)
  }

  /** Ends the session, so that the application needn't keep it, and then this program. */
  const leave = async () => {
    setTimeout(() => process.exit(), LEAVING_MS)
    await connection.then(session => send(session, null)).catch(() => {})
    process.exit()
  }
  createInterface({ input: process.stdin })
    .on('line', line => {
      const message = parsed(line)
      if (message) void handle(message)
    })
    .once('close', leave)
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, leave)
}

/** Begins a session with the application. */
async function connect(folder) {
  const endpoint = readEndpoint(folder)
  const params = {
    protocolVersion: PROTOCOLS[0],
    capabilities: {},
    clientInfo: { name: 'plovin-mcp-bridge', version: VERSION },
  }
  const headers = {}
  const { result } = await send({ ...endpoint, headers }, { id: 'begin', method: 'initialize', params })
  const session = { ...endpoint, headers: { ...headers, 'mcp-protocol-version': result.protocolVersion } }
  await send(session, { method: 'notifications/initialized' })
  return session
}

/**
 * Sends a message to the application, and answers with the `result` or the `error` of its reply. Without a message, it ends the session.
 * `headers` gets the id of the session that the application has begun.
 */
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
    const httpRequest = request(url, options, response => {
      const { statusCode, headers: responseHeaders } = response
      const sessionId = responseHeaders['mcp-session-id']
      if (sessionId) headers['mcp-session-id'] = sessionId

      let text = ''
      response.setEncoding('utf8')
      response.on('data', piece => {
        text += piece
      })
      // After an error comes "close", which handles it.
      response.on('error', () => {})
      response.on('close', () => {
        // The text is one message, or a stream of events with a message in a line each.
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
    httpRequest.on('error', ({ code }) =>
      reject(code === 'ECONNREFUSED' ? new Refused(NOT_LISTENING) : new Error(BROKEN_OFF)),
    )
    httpRequest.end(message ? JSON.stringify({ jsonrpc: '2.0', ...message }) : undefined)
  })
}

/** The JSON in a line, or null when there is none. */
function parsed(line) {
  try {
    return JSON.parse(line)
  } catch {
    return null
  }
}
