// The page that stands in the browser: what it says, and what is done with it. Every call is noted for the trace.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type BrowserAnswer,
  type BrowserSession,
  clickArgs,
  pageElements,
  plainText,
  refFor,
} from '../../../integrations'
import type { BrowserCall, TestAccount } from '../records'
import { type NamedStatus, newTabIn, pageIn, problemIn, resultIn, snapshotIn } from './answers'
import { STATUS } from './scripts'

export type LineLevel = 'cmd' | 'info' | 'ok' | 'error'

/** By these names the server types the account's values, and hides them in its answers. */
export const SECRETS = { username: 'PLOVIN_TEST_USERNAME', password: 'PLOVIN_TEST_PASSWORD' } as const

const LONGEST_TEXT = 2000

const ASKS = /: can be handled by browser_handle_dialog$/m

export class BrowserPage {
  calls: BrowserCall[] = []
  /** Null before any page was opened. */
  address: string | null = null
  private named: NamedStatus | null = null
  private expected: { status: number; address: string } | null = null

  constructor(
    readonly session: BrowserSession,
    private readonly account: TestAccount | null,
    private readonly line: (text: string, level: LineLevel) => void,
  ) {}

  /** For the next attempt. */
  forget(): void {
    this.calls = []
    this.address = null
    this.named = null
    this.expected = null
  }

  /** For messages: its path. */
  get where(): string {
    if (!this.address) return 'the page'
    return URL.canParse(this.address) ? new URL(this.address).pathname : this.address
  }

  /** "404 Not Found"; null when the page is there, and when the scenario expects that it isn't. */
  get failure(): string | null {
    if (!this.named || this.named.status < 400) return null
    const isExpected = this.expected?.status === this.named.status && this.expected.address === this.address
    return isExpected ? null : this.named.text
  }

  /** A script of ours; the log says what it is for. */
  run = (code: string, purpose: string): Promise<BrowserAnswer> =>
    this.call('browser_run_code_unsafe', { code }, `(${purpose})`)

  /** Whatever goes wrong is an answer too. */
  async call(
    tool: string,
    args: Record<string, unknown> = {},
    shown = JSON.stringify(args),
  ): Promise<BrowserAnswer> {
    this.line(`${tool} ${shown}`, 'cmd')
    const answer = await this.ask(tool, args)
    if (!ASKS.test(answer.text)) return answer
    // As long as the page waits for a yes, the browser does nothing else.
    await this.ask('browser_handle_dialog', { accept: true })
    return answer.isError ? this.ask(tool, args) : answer
  }

  private async ask(tool: string, args: Record<string, unknown>): Promise<BrowserAnswer> {
    const at = new Date().toISOString()
    const started = performance.now()
    const answer = await this.session
      .call(tool, args)
      .catch((error: Error) => ({ text: error.message, isError: true, image: null }))
    const ms = Math.round(performance.now() - started)
    this.calls.push({ at, tool, args, ms, ok: !answer.isError, text: answer.text.slice(0, LONGEST_TEXT) })
    const page = pageIn(answer.text)
    if (page) {
      this.address = this.plain(page.address)
      this.named = page.named
    }
    return answer
  }

  /**
   * The server hides the account's values wherever they stand, be it in the middle of a word or of an address. This is for
   * comparing alone: what is shown or noted keeps them hidden.
   */
  plain(text: string): string {
    if (!this.account) return text
    const { username, password } = this.account
    return text
      .replaceAll(`<secret>${SECRETS.password}</secret>`, () => password)
      .replaceAll(`<secret>${SECRETS.username}</secret>`, () => username)
  }

  /** Null when a page was opened, whatever its status. */
  async open(address: string): Promise<string | null> {
    const { isError, text } = await this.call('browser_navigate', { url: address })
    if (isError) return problemIn(text)
    if (!pageIn(text)) this.address = address
    return null
  }

  private async look(): Promise<string> {
    const { isError, text } = await this.call('browser_snapshot')
    return isError ? '' : this.plain(snapshotIn(text))
  }

  /** Whether a name or a text says so. The page's title, its address and the roles of its elements don't count. */
  async shows(text: string): Promise<boolean> {
    const wanted = plainText(text)
    const isThere = async () =>
      pageElements(await this.look()).some(element =>
        [element.name, element.text].some(said => plainText(said).includes(wanted)),
      )
    if (await isThere()) return true
    return !this.failure && ((await this.waitFor(text)) || (await isThere()))
  }

  /** Null when it was clicked. */
  async click(text: string): Promise<string | null> {
    const find = async () => refFor(await this.look(), text)
    const ref = (await find()) ?? ((await this.waitFor(text)) ? await find() : null)
    if (!ref) return 'nothing with that text'
    const answer = await this.call('browser_click', clickArgs(this.session.tools, text, ref))
    if (answer.isError) return problemIn(answer.text)
    // What opens in a tab of its own is what a person would look at next.
    const index = newTabIn(answer.text)
    if (index !== null) await this.call('browser_tabs', { action: 'select', index })
    return null
  }

  /** For as long as the server waits for anything. */
  private async waitFor(text: string): Promise<boolean> {
    if (!this.session.tools.some(({ name }) => name === 'browser_wait_for')) return false
    return !(await this.call('browser_wait_for', { text })).isError
  }

  /** Null when the browser got this status for the page, else what it got. */
  async expect(status: number): Promise<string | null> {
    const at = new Date().toISOString()
    const started = performance.now()
    const { origin, pathname } = new URL(this.address!)
    const url = origin + pathname
    const answered = this.named ? `${this.named.status}` : await this.askStatus()
    const ok = answered === `${status}`
    if (ok) this.expected = { status, address: this.address! }
    const ms = Math.round(performance.now() - started)
    this.calls.push({ at, tool: 'http_get', args: { url }, ms, ok, text: answered })
    this.line(`GET ${url} → ${answered}`, ok ? 'ok' : 'error')
    return ok ? null : answered
  }

  private async askStatus(): Promise<string> {
    try {
      const { isError, text } = await this.session.call('browser_run_code_unsafe', { code: STATUS })
      return isError ? problemIn(text) : String(resultIn(text))
    } catch (error) {
      return (error as Error).message
    }
  }

  async picture(name: string): Promise<Uint8Array | null> {
    if (!this.address) return null
    const file = `${name}.png`
    const { isError, image } = await this.call('browser_take_screenshot', { type: 'png', filename: file })
    if (isError) return null
    return image ?? readFile(join(this.session.folder, file)).catch(() => null)
  }
}
