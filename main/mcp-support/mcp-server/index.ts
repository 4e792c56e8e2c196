// The channels of the application's own MCP server, and when it starts and stops.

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

let loaded: Server | null = null
let ending = false

async function server(): Promise<Server> {
  loaded ??= await import('./server')
  return loaded
}

/** `bridgeProgram`: what clients start that can't speak HTTP. */
export function registerMcpServer(bridgeProgram: string): void {
  setBridgeProgram(bridgeProgram)
  handle(Channels.get, async () => {
    // A look before the server has started waits until it has.
    await startOnce()
    return (await server()).status()
  })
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
  app.on('will-quit', () => {
    ending = true
    void loaded?.stopMcpServer()
  })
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
const LOADED = `document.readyState === 'complete' || new Promise(loaded => addEventListener('load', () => loaded(true)))`

/** The first screen comes first: what the server needs keeps this process busy for a quarter of a second. */
async function startBehind(window: ShellWindow): Promise<void> {
  await window.evaluate(LOADED, PAGE_MS).catch(() => {})
  await untilCalm()
  await startOnce()
}

let started: Promise<void> | null = null

function startOnce(): Promise<void> {
  started ??= startAsChosen().catch(error => console.error('[plovin] MCP server', error))
  return started
}

async function startAsChosen(): Promise<void> {
  if (ending || (config().testMode && process.env.PLOVIN_MCP_SERVER !== '1')) return
  const { getPrefs } = await import('./prefs')
  if (getPrefs().enabled) await (await server()).startMcpServer()
}

const LOOK_MS = 250
const MOST_LOOKS = 40
/** The share of the time in which the process does something. */
const CALM = 0.1

/** Twice in a row it has had next to nothing to do. */
async function untilCalm(): Promise<void> {
  for (let looks = 0, calm = 0; looks < MOST_LOOKS && calm < 2; looks++) {
    const before = performance.eventLoopUtilization()
    await sleep(LOOK_MS, undefined, { ref: false })
    calm = performance.eventLoopUtilization(before).utilization < CALM ? calm + 1 : 0
  }
}
