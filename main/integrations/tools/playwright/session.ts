// One headless browser, driven through Playwright's MCP server for as long as somebody needs it.

import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Env } from '../../../core/platform'
import { firstLine } from '../../../core/process'
import { Failed, inIntegrations, newFailure } from '../../../core/result'
import { removeFolder, temporaryFolder } from '../../../core/temporary-folder'
import { answerText, callTool, ServerError, serverOf, startMcpProgram } from '../../mcp-client'
import { ensureBrowser } from './download'
import {
  type BrowserChannel,
  type BrowserTool,
  dotenvValue,
  explainBrowserError,
  isBrowserMissing,
  refusalIn,
  serverArgs,
} from './server'

const CALL_MS = 60_000
const CLOSE_MS = 15_000

/** How long the server waits after each action for the page to change. That is short, as our callers wait for what they need. */
const SETTLE_MS = 100

/** How long a page may take to open. This is less than CALL_MS, so that the server gives up by itself, and is free for the next call. */
const NAVIGATION_MS = 30_000

/** Playwright has no browser, or isn't installed itself. `openBrowser` tries to download a browser first. */
export class BrowserMissing extends Failed {
  constructor(message: string) {
    super(newFailure('missing', message, inIntegrations('playwright')))
  }
}

/** Playwright's server doesn't accept the arguments that it was started with: its version may be too old. */
export class BrowserRefused extends Failed {
  constructor(message: string) {
    super(newFailure('refused', message, inIntegrations('playwright')))
  }
}

interface SessionOptions {
  /** Begins the name of the folder for temporary files. */
  name: string
  env: Env
  signal?: AbortSignal
  /** The language in which pages are asked for. Without it, it is that of this computer. */
  locale?: string | null
  /** Passwords and the like, by names. A tool call only has the name, and the server types the value. */
  secrets?: Record<string, string> | null
}

export interface BrowserAnswer {
  text: string
  isError: boolean
  image: Uint8Array | null
}

export class BrowserSession {
  tools: (BrowserTool & { description?: string })[] = []
  private hasBrowser = false
  private hasClosed = false

  constructor(
    readonly channel: BrowserChannel,
    /** The session's temporary folder, where the server also saves pictures. */
    readonly folder: string,
    private readonly client: Client,
    private readonly signal?: AbortSignal,
  ) {
    client.onclose = () => {
      this.hasClosed = true
    }
  }

  get server() {
    return serverOf(this.client)
  }

  /** Whether the server has ended, by itself or because it was closed. */
  get hasEnded() {
    return this.hasClosed
  }

  async listTools(): Promise<void> {
    this.tools = (await this.client.listTools(undefined, { signal: this.signal, timeout: CALL_MS })).tools
  }

  /** Calls a tool of the server. Throws when the server doesn't answer. When the browser couldn't do it, the answer has `isError`. */
  async call(name: string, args: Record<string, unknown> = {}): Promise<BrowserAnswer> {
    const options = { signal: this.signal, timeout: CALL_MS }
    const answer = await callTool(this.client, { name, arguments: args }, options).catch(error => {
      throw this.hasClosed ? new Error('Playwright MCP stopped by itself.') : error
    })
    const isError = answer.isError === true
    if (!isError) this.hasBrowser = true
    return { text: answerText(answer), isError, image: imageIn(answer) }
  }

  /** Closes the browser, ends the server and removes the folder. Never throws. */
  async close(): Promise<void> {
    const wasKilled = this.hasClosed
    // A server without a browser would start one just to close it. One whose call was canceled is still busy, and wouldn't answer.
    if (this.hasBrowser && !this.hasClosed && !this.signal?.aborted) {
      await this.client.callTool({ name: 'browser_close' }, undefined, { timeout: CLOSE_MS }).catch(() => {})
    }
    await this.client.close().catch(() => {})
    await removeFolder(this.folder)
    if (wasKilled) this.removeAgain()
  }

  /** A browser whose server was killed ends a little later, and may write into its folder until then. So the folder is removed again. */
  private removeAgain(times = 8): void {
    const remove = async () => {
      await removeFolder(this.folder)
      if (times > 1) this.removeAgain(times - 1)
    }
    setTimeout(() => void remove(), 1000).unref()
  }
}

function imageIn(answer: object): Uint8Array | null {
  const { content } = answer as { content?: unknown }
  const parts = Array.isArray(content) ? (content as { type?: string; data?: string }[]) : []
  const data = parts.find(({ type }) => type === 'image')?.data
  return data ? Buffer.from(data, 'base64') : null
}

/** Starts the server. The browser itself starts with the first call. */
export async function startSession(
  bin: string,
  channel: BrowserChannel,
  { name, env, signal, locale, secrets }: SessionOptions,
): Promise<BrowserSession> {
  const folder = await temporaryFolder(name)
  const files = {
    config: locale ? join(folder, 'plovin-config.json') : undefined,
    secrets: secrets ? join(folder, 'plovin-secrets.env') : undefined,
  }
  let session: BrowserSession | null = null
  try {
    if (files.config) {
      await writeFile(files.config, `${JSON.stringify({ browser: { contextOptions: { locale } } })}\n`)
    }
    if (files.secrets) await writeFile(files.secrets, dotenv(secrets!), { mode: 0o600 })

    const program = {
      command: bin,
      args: serverArgs(channel, folder, files),
      cwd: folder,
      env: {
        PLAYWRIGHT_MCP_TIMEOUT_SETTLE: `${SETTLE_MS}`,
        PLAYWRIGHT_MCP_TIMEOUT_NAVIGATION: `${NAVIGATION_MS}`,
        ...env,
        ...temporaryFiles(folder),
      },
    }
    const { client } = await startMcpProgram(program, { signal, timeoutMs: CALL_MS })
    session = new BrowserSession(channel, folder, client, signal)
    // The server has read the file by now, and nobody else should.
    if (files.secrets) await rm(files.secrets, { force: true })
    await session.listTools()
    return session
  } catch (error) {
    await (session?.close() ?? removeFolder(folder))
    throw error instanceof ServerError ? startFailure(error) : error
  }
}

/** In bytes. Browsers can't create their sockets in a folder with a longer path. */
const LONGEST_FOLDER = 60

/** Has the browser keep its profile in the session's folder. With it, sign-ins on pages are removed as well. */
const temporaryFiles = (folder: string) =>
  Buffer.byteLength(folder) <= LONGEST_FOLDER ? { TMPDIR: folder, TEMP: folder, TMP: folder } : {}

const dotenv = (secrets: Record<string, string>): string =>
  Object.entries(secrets)
    .map(([name, value]) => `${name}=${dotenvValue(value) ?? ''}\n`)
    .join('')

function startFailure({ message, stderr }: ServerError): Error {
  const refusal = refusalIn(stderr)
  if (refusal) return new BrowserRefused(refusal)
  return new Error(message || firstLine(stderr) || 'Playwright MCP failed to start.')
}

/** Starts the server and its browser, with an empty page. */
export async function startBrowser(
  bin: string,
  channel: BrowserChannel,
  options: SessionOptions,
): Promise<BrowserSession> {
  const session = await startSession(bin, channel, options)
  try {
    const { isError, text } = await session.call('browser_snapshot')
    if (!isError) return session
    throw new (isBrowserMissing(text) ? BrowserMissing : Error)(explainBrowserError(text))
  } catch (error) {
    await session.close()
    throw error
  }
}

/** Like `startBrowser`, but first downloads a browser when there is none. `onLine` hears how the download goes on. */
export async function openBrowser(
  bin: string,
  { onLine, ...options }: SessionOptions & { onLine?: (line: string) => void },
): Promise<BrowserSession> {
  const { env, signal } = options
  const ensureChannel = async ({ force }: { force: boolean }) => {
    const browser = await ensureBrowser(bin, env, { signal, onLine, force })
    if (!browser.ok) throw new BrowserMissing(browser.message)
    return browser.channel
  }
  const firstChannel = await ensureChannel({ force: false })
  try {
    return await startBrowser(bin, firstChannel, options)
  } catch (error) {
    if (!(error instanceof BrowserMissing) || signal?.aborted) throw error
    return startBrowser(bin, await ensureChannel({ force: true }), options)
  }
}
