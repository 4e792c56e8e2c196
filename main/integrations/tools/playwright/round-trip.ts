// Opens a small built-in page in a real browser and clicks on it. Nothing less shows that Playwright's server and the browser work
// together on this computer.

import type { ConnectorTool } from '../../../../common/connections'
import type { Env } from '../../../core/platform'
import { toolList } from '../../mcp-client'
import { seconds } from '../test-prompt'
import { type BrowserChannel, clickArgs, explainBrowserError } from './server'
import { type BrowserSession, startSession } from './session'
import { refFor } from './snapshot'

/**
 * The page is built from both constants and later checked against them. The title must come back
 * exactly as it is here.
 */
const TITLE = 'Plovin Arbenza'
const LINK = 'Check'

/**
 * The encoding keeps the `#` of `#checked` from starting the address's fragment, which would cut
 * the page off there. The link leads to a place on the same page, so the click loads nothing else.
 */
const PAGE = `data:text/html,${encodeURIComponent(
  `<title>${TITLE}</title><h1>Playwright check</h1><a href="#checked">${LINK}</a>`,
)}`

export interface BrowserTest {
  ok: boolean
  message: string
  latencyMs: number
  title: string | null
  /** How long the page took to open. */
  pageMs: number
  server: { name: string; version: string } | null
  tools: ConnectorTool[]
}

export async function roundTrip(
  bin: string,
  channel: BrowserChannel,
  env: Env,
  { signal, step = () => {} }: { signal?: AbortSignal; step?: (text: string) => void } = {},
): Promise<BrowserTest> {
  // `visit` fills this object as it goes. A check that fails halfway still returns the server,
  // tools and title known by then.
  const trip: BrowserTest = {
    ok: false,
    message: '',
    latencyMs: 0,
    title: null,
    pageMs: 0,
    server: null,
    tools: [],
  }
  const started = performance.now()
  let session: BrowserSession | null = null
  try {
    session = await startSession(bin, channel, { name: 'playwright', env, signal })
    await visit(session, trip, step)
    trip.ok = true
  } catch (error) {
    trip.message = signal?.aborted ? 'Check canceled.' : (error as Error).message
  }
  // When a step throws, `visit` never reaches its own close, so the session is closed here too.
  // The latency is taken afterwards and includes starting and closing.
  await session?.close()
  trip.latencyMs = Math.round(performance.now() - started)
  return trip
}

/** Opens the page, clicks its link and takes a picture. `step` hears a line about each of these steps. */
async function visit(session: BrowserSession, result: BrowserTest, step: (text: string) => void) {
  // A tool that fails answers with `isError` instead of throwing. Turning that into an exception
  // ends the visit at the first failed step.
  const call = async (name: string, args: Record<string, unknown> = {}) => {
    const { isError, text } = await session.call(name, args)
    if (isError) throw new Error(explainBrowserError(text))
    return text
  }

  const { server, tools } = session
  result.server = server
  step(server ? `initialize → ${server.name} ${server.version}` : 'initialize → ok')
  result.tools = toolList(tools)
  step(`tools/list → ${tools.length} tools`)

  // The first tool call also starts the browser, so `pageMs` includes its launch.
  const opened = performance.now()
  result.title =
    /Page Title:[ \t]*(.+)/.exec(await call('browser_navigate', { url: PAGE }))?.[1]?.trim() ?? null
  result.pageMs = performance.now() - opened
  const shownTitle = result.title ? `“${result.title}”` : 'no title'
  step(`browser_navigate → ${shownTitle} in ${seconds(result.pageMs)}`)
  if (result.title !== TITLE) {
    throw new Error(`The test page didn’t render (title: ${result.title ?? 'none'}).`)
  }

  // The heading "Playwright check" has the word as well, but `refFor` looks among clickable
  // elements first and finds the link.
  const ref = refFor(await call('browser_snapshot'), LINK)
  if (!ref) throw new Error(`The test page’s snapshot has no “${LINK}” link.`)
  step(`browser_snapshot → “${LINK}” is ${ref}`)

  await call('browser_click', clickArgs(tools, LINK, ref))
  step('browser_click → ok')
  await call('browser_take_screenshot', { type: 'png', filename: 'check.png' })
  step('browser_take_screenshot → ok')
  await session.close()
  step('browser_close → ok')
}
