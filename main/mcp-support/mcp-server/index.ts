// The channels of the application's own MCP server, and when it starts and stops.

import { handle } from '../../core/bridge/handlers'
import { McpServerChannels as Channels } from '../../core/bridge/mcp-server'
import { config } from '../../core/config'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import type { ShellWindow } from '../../shell/types'
import type { McpServerStatus } from '../records'
import { setBridgeProgram } from './stdio'

type Server = typeof import('./server')

let loaded: Server | null = null

async function server(): Promise<Server> {
  loaded ??= await import('./server')
  return loaded
}

/** `bridgeProgram`: what clients start that can't speak HTTP. */
export function registerMcpServer(bridgeProgram: string): void {
  setBridgeProgram(bridgeProgram)
  handle(Channels.get, async () => (await server()).status())
  handle(Channels.set, (_, patch) =>
    statusAfter(({ applyPrefs }) => applyPrefs(patch), 'Couldn’t start the MCP server on this computer.'),
  )
  handle(Channels.regenerateToken, () =>
    statusAfter(({ regenerateToken }) => regenerateToken(), 'Couldn’t rotate the token.'),
  )
  handle(Channels.activity, async () => (await import('./activity')).listActivity())

  const { app, windows } = shell()
  const off = windows.on('created', window => {
    off()
    void startBehind(window)
  })
  app.on('will-quit', () => void loaded?.stopMcpServer())
}

async function statusAfter(
  change: (server: Server) => Promise<McpServerStatus>,
  failure: string,
): Promise<Result<McpServerStatus>> {
  try {
    return ok(await change(await server()))
  } catch (error) {
    return fail('mcp_server_failed', (error instanceof Error && error.message) || failure)
  }
}

const PAGE_MS = 10_000
const CALM = `new Promise(done => {
  const calm = () => requestIdleCallback(done, { timeout: 2000 })
  if (document.readyState === 'complete') calm()
  else addEventListener('load', calm)
})`

/** The user sees the window first: what the server needs keeps this process busy for a quarter of a second. */
async function startBehind(window: ShellWindow): Promise<void> {
  if (config().testMode && process.env.PLOVIN_MCP_SERVER !== '1') return
  await window.evaluate(CALM, PAGE_MS).catch(() => {})
  try {
    const { getPrefs } = await import('./prefs')
    if (getPrefs().enabled) await (await server()).startMcpServer()
  } catch (error) {
    console.error('[plovin] MCP server', error)
  }
}
