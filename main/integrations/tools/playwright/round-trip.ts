// Drives a real browser through a small built-in page: the only way to know that the server, the browser and this
// machine go together.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Env } from '../../../core/platform'
import { firstLine } from '../../../core/process'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import type { ConnectorTool } from '../../connector'
import { answerText, ServerError, serverOf, toolList, withMcpProgram } from '../../mcp-client'
import { seconds } from '../test-prompt'
import { type BrowserChannel, clickArgs, explainBrowserError, refFor, refusalIn, serverArgs } from './server'

const CALL_MS = 60_000
const CLOSE_MS = 15_000
const TITLE = 'Plovin Arbenza'
const LINK = 'Check'

const PAGE = `data:text/html,${encodeURIComponent(
  `<title>${TITLE}</title><h1>Playwright check</h1><a href="#checked">${LINK}</a>`,
)}`

export interface Trip {
  ok: boolean
  message: string
  latencyMs: number
  title: string | null
  /** Until the page stood there. */
  pageMs: number
  server: { name: string; version: string } | null
  tools: ConnectorTool[]
}

export async function roundTrip(
  bin: string,
  channel: BrowserChannel,
  env: Env,
  { signal, step = () => {} }: { signal?: AbortSignal; step?: (text: string) => void } = {},
): Promise<Trip> {
  const trip: Trip = { ok: false, message: '', latencyMs: 0, title: null, pageMs: 0, server: null, tools: [] }
  const started = performance.now()
  try {
    await inTemporaryFolder('playwright', folder => {
      const program = { command: bin, args: serverArgs(channel, folder), cwd: folder, env }
      return withMcpProgram(program, client => visit(client, trip, step, signal), {
        signal,
        timeoutMs: CALL_MS,
      })
    })
    trip.ok = true
  } catch (error) {
    trip.message = signal?.aborted ? 'Check canceled.' : explain(error as Error)
  }
  trip.latencyMs = Math.round(performance.now() - started)
  return trip
}

async function visit(client: Client, trip: Trip, step: (text: string) => void, signal?: AbortSignal) {
  const call = async (name: string, args: Record<string, unknown> = {}, timeout = CALL_MS) => {
    const answer = await client.callTool({ name, arguments: args }, undefined, { signal, timeout })
    const text = answerText(answer)
    if (answer.isError) throw new BrowserError(explainBrowserError(text))
    return text
  }

  trip.server = serverOf(client)
  step(`initialize → ${trip.server ? `${trip.server.name} ${trip.server.version}` : 'ok'}`)
  const { tools } = await client.listTools(undefined, { signal })
  trip.tools = toolList(tools)
  step(`tools/list → ${tools.length} tools`)

  const opened = performance.now()
  trip.title =
    /Page Title:[ \t]*(.+)/.exec(await call('browser_navigate', { url: PAGE }))?.[1]?.trim() ?? null
  trip.pageMs = performance.now() - opened
  const shown = trip.title ? `“${trip.title}”` : 'no title'
  step(`browser_navigate → ${shown} in ${seconds(trip.pageMs)}`)
  if (trip.title !== TITLE)
    throw new BrowserError(`The test page didn’t render (title: ${trip.title ?? 'none'}).`)

  const ref = refFor(await call('browser_snapshot'), LINK)
  if (!ref) throw new BrowserError(`The test page’s snapshot has no “${LINK}” link.`)
  step(`browser_snapshot → “${LINK}” is ${ref}`)

  await call('browser_click', clickArgs(tools, LINK, ref))
  step('browser_click → ok')
  await call('browser_take_screenshot', { type: 'png', filename: 'check.png' })
  step('browser_take_screenshot → ok')
  await call('browser_close', {}, CLOSE_MS)
  step('browser_close → ok')
}

/** Its message is a sentence for the user already. */
class BrowserError extends Error {}

function explain(error: Error): string {
  if (!(error instanceof ServerError)) return error.message
  if (error.cause instanceof BrowserError) return error.message
  return (
    refusalIn(error.stderr) ?? (error.message || firstLine(error.stderr) || 'Playwright MCP failed to start.')
  )
}
