// Starts and stops the application's own MCP server, and tells the screens how it stands. This file is cheap to load: the protocol's
// library is only loaded when the server starts.

import type { McpServerPrefs, McpServerStatus } from '../records'
import { forgetActivity } from './activity'
import { MCP_PATH } from './admission'
import { removeEndpoint, writeEndpoint } from './endpoint'
import type { Listener } from './listener'
import { getPrefs, setPrefs } from './prefs'
import { stdioCommand } from './stdio'
import { accountToken, currentToken, onTokenSwitch, renewToken } from './token'

export { currentToken }

let listener: Listener | null = null
let starting: Promise<void> | null = null

const addressOf = ({ port }: Listener) => `http://127.0.0.1:${port}${MCP_PATH}`

export function status(): McpServerStatus {
  const stopped = { running: false, listenPort: null, url: null, token: null, stdio: null }
  if (!listener) return { ...getPrefs(), ...stopped }
  return {
    ...getPrefs(),
    running: true,
    listenPort: listener.port,
    url: addressOf(listener),
    token: currentToken(),
    stdio: stdioCommand(),
  }
}

/** Throws the system's error when the port can't be used. */
export async function startMcpServer(): Promise<void> {
  if (listener) return
  starting ??= start().finally(() => {
    starting = null
  })
  return starting
}

async function start(): Promise<void> {
  // `accountToken` makes or reads the token, which `currentToken` answers from then on.
  const [{ listen }, { createSessions }] = await Promise.all([
    import('./listener'),
    import('./sessions'),
    accountToken(),
  ])
  listener = await listen(getPrefs().port, { createSessions, token: accountToken })
  writeBridgeEndpoint()
  onTokenSwitch(() => {
    writeBridgeEndpoint()
    forgetActivity()
    void listener?.sessions.closeAll()
  })
}

/** Tells the bridge, which connects clients that can't speak HTTP, where the server is and which token it takes. */
function writeBridgeEndpoint(): void {
  const token = currentToken()
  if (listener && token) writeEndpoint({ url: addressOf(listener), port: listener.port, token })
}

export async function stopMcpServer(): Promise<void> {
  // A server that is just starting has to be there before it can be stopped.
  if (starting) await starting.catch(() => {})
  const listenerToStop = listener
  listener = null
  if (!listenerToStop) return

  // This comes before anything that takes time: the application may be quitting, or may start the server again at once.
  removeEndpoint()
  await listenerToStop.close().catch(() => {})
}

let lastChange: Promise<unknown> = Promise.resolve()

/** Saves the settings and restarts the server if it has to. They stay saved when the server can't start with them. */
export function applyPrefs(patch: Partial<McpServerPrefs> = {}): Promise<McpServerStatus> {
  const applied = lastChange.then(async () => {
    const prefsBefore = getPrefs()
    const { enabled, port } = setPrefs(patch)
    if (!enabled || port !== prefsBefore.port) await stopMcpServer()
    if (enabled) await startMcpServer()
    return status()
  })
  lastChange = applied.catch(() => {})
  return applied
}

/** Renews the token. Clients stay connected, but their next request needs the new one. */
export async function regenerateToken(): Promise<McpServerStatus> {
  await renewToken()
  writeBridgeEndpoint()
  return status()
}
