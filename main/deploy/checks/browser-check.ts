// Whether a page opens in a real browser, which Playwright's MCP server drives.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Env } from '../../core/platform'
import { redact, which } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import {
  answerText,
  type BrowserChannel,
  ensureBrowser,
  explainBrowserError,
  isBrowserMissing,
  refusalIn,
  ServerError,
  serverArgs,
  withMcpProgram,
} from '../../integrations'

export interface BrowserCheckResult {
  title: string | null
  /** One line; null when the page has loaded. */
  error: string | null
  /** With all that the browser needed first. */
  ms: number
  /** The browser has failed rather than the page. */
  tooling?: true
}

interface Page {
  title: string | null
  error: string | null
  /** There is no browser where the server looks for it. */
  missing?: boolean
  /** The server didn't start. */
  refused?: boolean
}

const PAGE_MS = 60_000
const CLOSE_MS = 15_000
const LONGEST_ERROR = 240
const LONGEST_TITLE = 80

/** Null where Playwright isn't installed. `onLine` hears how a download goes on. */
export async function browserCheck(
  url: string,
  env: Env,
  signal: AbortSignal,
  onLine: (line: string) => void,
): Promise<BrowserCheckResult | null> {
  const started = performance.now()
  const bin = await which('playwright-mcp', env)
  if (!bin) return null
  const open = async (force: boolean): Promise<Page> => {
    const browser = await ensureBrowser(bin, env, { signal, onLine, force })
    if (!browser.ok) return { title: null, error: browser.message, refused: true }
    return openPage(bin, browser.channel, url, env, signal)
  }
  let page = await open(false)
  if (page.missing && !signal.aborted) page = await open(true)
  const { title, error, missing, refused } = page
  const ms = Math.round(performance.now() - started)
  return { title, error, ms, ...((missing || refused) && { tooling: true }) }
}

async function openPage(
  command: string,
  channel: BrowserChannel,
  url: string,
  env: Env,
  signal: AbortSignal,
): Promise<Page> {
  let started = false
  const visit = (client: Client) => {
    started = true
    return navigate(client, url, signal)
  }
  try {
    return await inTemporaryFolder('smoke', folder => {
      const program = { command, args: serverArgs(channel, folder), cwd: folder, env }
      return withMcpProgram(program, visit, { signal, timeoutMs: PAGE_MS })
    })
  } catch (error) {
    const refusal = error instanceof ServerError ? refusalIn(error.stderr) : undefined
    const message = refusal ?? ((error as Error).message || 'Playwright MCP stopped by itself.')
    return { title: null, error: redact(message), refused: !started || refusal !== undefined }
  }
}

async function navigate(client: Client, url: string, signal: AbortSignal): Promise<Page> {
  const call = { name: 'browser_navigate', arguments: { url } }
  const answer = await client.callTool(call, undefined, { signal, timeout: PAGE_MS })
  const text = answerText(answer)
  const title =
    redact(/Page Title:[ \t]*(.+)/.exec(text)?.[1] ?? '')
      .trim()
      .slice(0, LONGEST_TITLE) || null
  if (answer.isError) {
    if (isBrowserMissing(text)) return { title, error: explainBrowserError(text), missing: true }
    return { title, error: pageError(text) }
  }
  await client.callTool({ name: 'browser_close' }, undefined, { signal, timeout: CLOSE_MS }).catch(() => {})
  // An application without a home page may answer 404; one that fails there is broken.
  const failure = /^- HTTP status:[ \t]*(5\d\d\b.*)/m.exec(text)?.[1]
  return { title, error: failure ? `it answers ${failure}` : null }
}

/** Browsers name the address in it, which may carry a secret, as the titles of some pages do. */
function pageError(text: string): string {
  const line = text.split('\n').find(each => each.trim() && !each.startsWith('###')) ?? ''
  const reason = redact(line.trim().replace(/^Error: /, ''))
  return reason.slice(0, LONGEST_ERROR) || 'the page didn’t load'
}
