// Whether a page opens in a real browser, which Playwright's MCP server drives.

import type { Env } from '../../core/platform'
import { redact, which } from '../../core/process'
import { type BrowserSession, openBrowser } from '../../integrations'

interface BrowserCheckResult {
  title: string | null
  /** One line; null when the page has loaded. */
  error: string | null
  /** How long it took, with the start of the browser. */
  ms: number
  /** The browser has failed rather than the page. */
  tooling?: true
}

const LONGEST_ERROR = 240
const LONGEST_TITLE = 80

/** Null: Playwright isn't installed. `onLine` gets what is said of a browser's download. */
export async function browserCheck(
  url: string,
  env: Env,
  signal: AbortSignal,
  onLine: (line: string) => void,
): Promise<BrowserCheckResult | null> {
  const started = performance.now()
  const bin = await which('playwright-mcp', env)
  if (!bin) return null
  let session: BrowserSession | null = null
  let page: Pick<BrowserCheckResult, 'title' | 'error' | 'tooling'>
  try {
    session = await openBrowser(bin, { name: 'smoke', env, signal, onLine })
    page = await visit(session, url)
  } catch (error) {
    const message = redact((error as Error).message)
    page = { title: null, error: message, ...(!session && { tooling: true }) }
  }
  await session?.close()
  return { ...page, ms: Math.round(performance.now() - started) }
}

async function visit(session: BrowserSession, url: string) {
  const { isError, text } = await session.call('browser_navigate', { url })
  const title =
    redact(/Page Title:[ \t]*(.+)/.exec(text)?.[1] ?? '')
      .trim()
      .slice(0, LONGEST_TITLE) || null
  if (isError) return { title, error: pageError(text) }
  // An application without a home page may answer 404; one that fails there is broken.
  const failure = /^- HTTP status:[ \t]*(5\d\d\b.*)/m.exec(text)?.[1]
  return { title, error: failure ? `it answers ${failure}` : null }
}

/** One line of the browser's message, without secrets: it names the address, and that may have one in it. */
function pageError(text: string): string {
  const line = text.split('\n').find(each => each.trim() && !each.startsWith('###')) ?? ''
  const reason = redact(line.trim().replace(/^Error: /, ''))
  return reason.slice(0, LONGEST_ERROR) || 'the page didn’t load'
}
