// The application's own MCP server: when it runs, and what the user is told of it. It can be loaded at little cost; the
// protocol's library comes with the first start.

import type { McpServerPrefs, McpServerStatus } from '../records'
import { forgetActivity } from './activity'
import { MCP_PATH } from './admission'
import { removeEndpoint, writeEndpoint } from './endpoint'
import type { Listener } from './listener'
import { getPrefs, setPrefs } from './prefs'
import { stdioCommand } from './stdio'
import { accountToken, currentToken, onTokenSwitch, renewToken } from './token'

export { currentToken }

let running: Listener | null = null
let starting: Promise<void> | null = null

const addressOf = ({ port }: Listener) => `http://127.0.0.1:${port}${MCP_PATH}`

export function status(): McpServerStatus {
  const stopped = { running: false, listenPort: null, url: null, token: null, stdio: null }
  if (!running) return { ...getPrefs(), ...stopped }
  return {
    ...getPrefs(),
    running: true,
    listenPort: running.port,
    url: addressOf(running),
    token: currentToken(),
    stdio: stdioCommand(),
  }
}

/** Rejects when it can't listen, with the system's own reason. */
export async function startMcpServer(): Promise<void> {
  if (running) return
  starting ??= start().finally(() => {
    starting = null
  })
  return starting
}

async function start(): Promise<void> {
  const [{ listen }, { createSessions }] = await Promise.all([
    import('./listener'),
    import('./sessions'),
    accountToken(),
  ])
  running = await listen(getPrefs().port, { createSessions, token: accountToken })
  tellBridge()
  onTokenSwitch(() => {
    tellBridge()
    forgetActivity()
    void running?.sessions.closeAll()
  })
}

function tellBridge(): void {
  const token = currentToken()
  if (running && token) writeEndpoint({ url: addressOf(running), port: running.port, token })
}

export async function stopMcpServer(): Promise<void> {
  // One that is still starting would come up after all.
  if (starting) await starting.catch(() => {})
  const stopping = running
  running = null
  if (!stopping) return
  // Before anything that takes time: the application may be ending, or start the server again.
  removeEndpoint()
  await stopping.close().catch(() => {})
}

let changes: Promise<unknown> = Promise.resolve()

/** What is saved holds also when the server can't start with it. */
export function applyPrefs(patch: Partial<McpServerPrefs> = {}): Promise<McpServerStatus> {
  const applied = changes.then(async () => {
    const before = getPrefs()
    const { enabled, port } = setPrefs(patch)
    if (!enabled || port !== before.port) await stopMcpServer()
    if (enabled) await startMcpServer()
    return status()
  })
  changes = applied.catch(() => {})
  return applied
}

/** Open sessions stay, but their next request needs the new token. */
export async function regenerateToken(): Promise<McpServerStatus> {
  await renewToken()
  tellBridge()
  return status()
}
