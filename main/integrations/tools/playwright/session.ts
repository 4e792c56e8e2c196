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

/** How long the server waits after an action for what it sets off. Whoever looks for a text waits for that anyway. */
const SETTLE_MS = 100

/** How long a page may take. It is the server that must give up, before nobody waits for its answer: else it goes on opening it. */
const NAVIGATION_MS = 30_000

/** There is no browser where the server looks for it, and none to be had. */
export class BrowserMissing extends Failed {
  constructor(message: string) {
    super(newFailure('missing', message, inIntegrations('playwright')))
  }
}

/** The server doesn't take what it was started with. */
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
  /** The language that pages are asked for; this machine's without one. */
  locale?: string | null
  /** A tool call names a secret, and the server types the value. */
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
    /** Pictures are saved here. */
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

  /** By itself, or because it was closed. */
  get hasEnded() {
    return this.hasClosed
  }

  async listTools(): Promise<void> {
    this.tools = (await this.client.listTools(undefined, { signal: this.signal, timeout: CALL_MS })).tools
  }

  /** Fails when the server doesn't answer. What the browser couldn't do is an answer. */
  async call(name: string, args: Record<string, unknown> = {}): Promise<BrowserAnswer> {
    const options = { signal: this.signal, timeout: CALL_MS }
    const answer = await callTool(this.client, { name, arguments: args }, options).catch(error => {
      throw this.hasClosed ? new Error('Playwright MCP stopped by itself.') : error
    })
    const isError = answer.isError === true
    if (!isError) this.hasBrowser = true
    return { text: answerText(answer), isError, image: imageIn(answer) }
  }

  /** Never fails. */
  async close(): Promise<void> {
    const wasKilled = this.hasClosed
    // Without a browser the server would start one to close it, and a call that was canceled still keeps it busy.
    if (this.hasBrowser && !this.hasClosed && !this.signal?.aborted) {
      await this.client.callTool({ name: 'browser_close' }, undefined, { timeout: CLOSE_MS }).catch(() => {})
    }
    await this.client.close().catch(() => {})
    await removeFolder(this.folder)
    if (wasKilled) this.removeAgain()
  }

  /** A browser without its server ends by itself, and may still write into its profile then. */
  private removeAgain(looks = 8): void {
    const look = () => void removeFolder(this.folder).then(() => looks > 1 && this.removeAgain(looks - 1))
    setTimeout(look, 1000).unref()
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
  ensureChannel: BrowserChannel,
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
      args: serverArgs(ensureChannel, folder, files),
      cwd: folder,
      env: {
        PLAYWRIGHT_MCP_TIMEOUT_SETTLE: `${SETTLE_MS}`,
        PLAYWRIGHT_MCP_TIMEOUT_NAVIGATION: `${NAVIGATION_MS}`,
        ...env,
        ...temporaryFiles(folder),
      },
    }
    const { client } = await startMcpProgram(program, { signal, timeoutMs: CALL_MS })
    session = new BrowserSession(ensureChannel, folder, client, signal)
    // The server has read it by now, and nobody else may.
    if (files.secrets) await rm(files.secrets, { force: true })
    await session.listTools()
    return session
  } catch (error) {
    await (session?.close() ?? removeFolder(folder))
    throw error instanceof ServerError ? startFailure(error) : error
  }
}

/** In a longer path a browser can't make its sockets. */
const LONGEST_FOLDER = 60

/** The browser's profile, with the sessions in it, goes with the folder, also when nobody is left to remove it. */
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

/** With its browser, which has an empty page open. */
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

/** Gets a browser first where there is none. `onLine` hears how a download goes on. */
export async function openBrowser(
  bin: string,
  { onLine, ...options }: SessionOptions & { onLine?: (line: string) => void },
): Promise<BrowserSession> {
  const { env, signal } = options
  const channel = async (force: boolean) => {
    const browser = await ensureBrowser(bin, env, { signal, onLine, force })
    if (!browser.ok) throw new BrowserMissing(browser.message)
    return browser.channel
  }
  const firstChannel = await channel(false)
  try {
    return await startBrowser(bin, firstChannel, options)
  } catch (error) {
    if (!(error instanceof BrowserMissing) || signal?.aborted) throw error
    return startBrowser(bin, await channel(true), options)
  }
}
