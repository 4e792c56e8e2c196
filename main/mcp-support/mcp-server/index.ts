// Registers the channels of the application's own MCP server, and starts it a moment after the window.

import { performance } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { handle } from '../../core/bridge/handlers'
import { McpServerChannels as Channels } from '../../core/bridge/mcp-server'
import { config } from '../../core/config'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import type { ShellWindow } from '../../shell/types'
import type { McpServerStatus } from '../records'
import { setBridgeProgram } from './stdio'

type Server = typeof import('./server')

let loadedServer: Server | null = null
let isEnding = false

async function loadServer(): Promise<Server> {
  loadedServer ??= await import('./server')
  return loadedServer
}

/** `bridgeProgram` is the path of the program for MCP clients that can't speak HTTP. */
export function registerMcpServer(bridgeProgram: string): void {
  setBridgeProgram(bridgeProgram)
  handle(Channels.get, async () => {
    // A screen that asks early waits for the start, rather than showing that the server is off.
    await startOnce()
    return (await loadServer()).status()
  })
  handle(Channels.set, (_, patch) =>
    statusAfter(({ applyPrefs }) => applyPrefs(patch), 'Couldn’t start the MCP server on this computer.'),
  )
  handle(Channels.regenerateToken, () =>
    statusAfter(({ regenerateToken }) => regenerateToken(), 'Couldn’t rotate the token.'),
  )
  handle(Channels.activity, async () => (await import('./activity')).listActivity())

  const { app, windows } = shell()
  const stopListening = windows.on('created', window => {
    stopListening()
    void startAfterFirstScreen(window)
  })
  app.on('will-quit', () => {
    isEnding = true
    void loadedServer?.stopMcpServer()
  })
}

async function statusAfter(
  change: (server: Server) => Promise<McpServerStatus>,
  failure: string,
): Promise<Result<McpServerStatus>> {
  try {
    return ok(await change(await loadServer()))
  } catch (error) {
    return fail('mcp_server_failed', (error instanceof Error && error.message) || failure)
  }
}

const PAGE_MS = 10_000
const PAGE_LOADED = `document.readyState === 'complete' || new Promise(loaded => addEventListener('load', () => loaded(true)))`

/** Loading the server keeps this process busy for a quarter of a second, so it waits until the first screen is there. */
async function startAfterFirstScreen(window: ShellWindow): Promise<void> {
  await window.evaluate(PAGE_LOADED, PAGE_MS).catch(() => {})
  await untilCalm()
  await startOnce()
}

let starting: Promise<void> | null = null

function startOnce(): Promise<void> {
  starting ??= startIfEnabled().catch(error => console.error('[plovin] MCP server', error))
  return starting
}

async function startIfEnabled(): Promise<void> {
  if (isEnding || (config().testMode && process.env.PLOVIN_MCP_SERVER !== '1')) return
  const { getPrefs } = await import('./prefs')
  if (getPrefs().enabled) await (await loadServer()).startMcpServer()
}

const LOOK_MS = 250
const MOST_LOOKS = 40
/** The process counts as calm when it works for less than this share of the time. */
const CALM_SHARE = 0.1

/** Waits until the process was calm twice in a row, but for ten seconds at most. */
async function untilCalm(): Promise<void> {
  let calmLooks = 0
  for (let looks = 0; looks < MOST_LOOKS && calmLooks < 2; looks++) {
    const start = performance.eventLoopUtilization()
    await sleep(LOOK_MS, undefined, { ref: false })
    const { utilization } = performance.eventLoopUtilization(start)
    calmLooks = utilization < CALM_SHARE ? calmLooks + 1 : 0
  }
}
