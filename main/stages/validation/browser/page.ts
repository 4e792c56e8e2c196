// The page that stands in the browser: what it says, and what is done with it. Every call is noted for the trace.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type BrowserAnswer,
  type BrowserSession,
  clickArgs,
  pageElements,
  refFor,
} from '../../../integrations'
import type { BrowserCall, TestAccount } from '../records'
import { type NamedStatus, pageIn, problemIn, resultIn, saying, snapshotIn, tabsIn } from './answers'
import { BLANK, countOf, statusOf } from './scripts'

export type LineLevel = 'cmd' | 'info' | 'ok' | 'error'

/** By these names the server types the account's values, and hides them in its answers. */
export const SECRETS = { username: 'PLOVIN_TEST_USERNAME', password: 'PLOVIN_TEST_PASSWORD' } as const

const LONGEST_TEXT = 2000

/** As long as a page waits for a yes or for a file, the browser does nothing else, for this scenario or the next. */
const ASKS = /: can be handled by (browser_handle_dialog|browser_file_upload)$/m
/** People would close the page then. */
const MOST_ASKED = 10

/** "shop.example/login" */
const placeOf = (address: string): string => {
  const { host, pathname } = URL.parse(address) ?? { host: '', pathname: '' }
  return host + pathname
}

/** How a password is written in an address, and within quotes. */
function otherForms(password: string): string[] {
  const quoted = (text: string) => JSON.stringify(text).slice(1, -1)
  const inAddress = new URLSearchParams({ '': password }).toString().slice(1)
  const forms = [
    quoted(quoted(password)),
    quoted(password),
    password.replaceAll("'", "''"),
    encodeURIComponent(password),
    inAddress,
  ]
  return forms.filter(form => form !== password)
}

export class BrowserPage {
  calls: BrowserCall[] = []
  /** Null before any page was opened. */
  address: string | null = null
  private named: NamedStatus | null = null
  private tabs = 1
  /** How many there were when something was clicked, until what it has opened is shown. */
  private tabsBefore: number | null = null
  /** The server hides the password only as it was typed. */
  private readonly written: readonly string[]
  /** Whose pages these are. */
  isUser = false
  /** The pages on which the account was typed in, by host and path. */
  readonly forms = new Set<string>()
  /** Where the scenario has asked to go, until it clicks something. */
  private asked: string | null = null
  private expected: { status: number; address: string } | null = null

  constructor(
    readonly session: BrowserSession,
    private readonly account: TestAccount | null,
    private readonly line: (text: string, level: LineLevel) => void,
    private readonly strays: (address: string) => string | null,
  ) {
    this.written = account ? otherForms(account.password) : []
  }

  /** For the next attempt, which begins on an empty page: nothing that an earlier one has seen counts for it. */
  async clear(): Promise<void> {
    await this.answered('browser_run_code_unsafe', { code: BLANK })
    this.calls = []
    this.address = null
    this.named = null
    this.expected = null
    this.asked = null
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

  /** Where a click has led nowhere, the browser shows a page of its own. */
  get isDead(): boolean {
    return this.address?.startsWith('chrome-error:') ?? false
  }

  /** Why what it shows doesn't count, wherever it comes from. */
  get strayed(): string | null {
    return this.address && this.strays(this.address)
  }

  /** Instead of the page that a user wanted, there is one on which the account was typed in. */
  get isSentToSignIn(): boolean {
    if (!this.isUser || !this.asked || !this.address) return false
    const place = placeOf(this.address)
    return place !== placeOf(this.asked) && this.forms.has(place)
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
    return this.answered(tool, args)
  }

  private async answered(tool: string, args: Record<string, unknown>): Promise<BrowserAnswer> {
    const answer = await this.ask(tool, args)
    let { text } = answer
    for (let asked = 0; asked < MOST_ASKED; asked++) {
      const handler = ASKS.exec(text)?.[1]
      if (!handler) return asked && answer.isError ? this.ask(tool, args) : answer
      // Without a file, nothing is chosen.
      text = (await this.ask(handler, handler === 'browser_handle_dialog' ? { accept: true } : {})).text
    }
    return answer
  }

  private async ask(tool: string, args: Record<string, unknown>): Promise<BrowserAnswer> {
    const at = new Date().toISOString()
    const started = performance.now()
    const answer = await this.session
      .call(tool, args)
      .catch((error: Error) => ({ text: error.message, isError: true, image: null }))
    const ms = Math.round(performance.now() - started)
    for (const form of this.written) {
      answer.text = answer.text.replaceAll(form, `<secret>${SECRETS.password}</secret>`)
    }
    this.calls.push({ at, tool, args, ms, ok: !answer.isError, text: answer.text.slice(0, LONGEST_TEXT) })
    const page = pageIn(answer.text)
    if (page) {
      this.address = this.plain(page.address)
      this.named = page.named
      this.tabs = tabsIn(answer.text)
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
    this.asked = address
    this.tabsBefore = null
    const { isError, text } = await this.call('browser_navigate', { url: address })
    if (isError) return problemIn(text)
    // A download leaves the empty page where it is.
    if (!pageIn(text) || this.address === 'about:blank') this.address = address
    return null
  }

  private async look(): Promise<string> {
    // A page behind another one isn't drawn, and can't be looked at.
    if (this.tabsBefore !== null) {
      const open = await this.session.call('browser_tabs', { action: 'list' }).catch(() => null)
      if (open && !open.isError) this.tabs = tabsIn(open.text)
      await this.followNewTab()
    }
    const { isError, text } = await this.call('browser_snapshot')
    return isError ? '' : this.plain(snapshotIn(text))
  }

  /** Whether a name or a text says so. The page's title, its address and the roles of its elements don't count. */
  async shows(text: string): Promise<boolean> {
    const pattern = saying(text)
    const says = new RegExp(pattern, 'iu')
    const isThere = async () =>
      pageElements(await this.look()).some(({ name, text }) => [name, text].some(said => says.test(said)))
    if (await isThere()) return true
    if (this.failure) return false
    const hasWaited = await this.waitFor(text)
    if (await isThere()) return true
    if (!hasWaited) return false
    // The text may stand there in several pieces, or the browser has found its letters within other words.
    const { isError, text: answer } = await this.run(countOf(pattern), 'look for the whole text')
    return !isError && Number(resultIn(answer)) > 0
  }

  /** Null when it was clicked. */
  async click(text: string): Promise<string | null> {
    const find = async () => refFor(await this.look(), text)
    const ref = (await find()) ?? ((await this.waitFor(text)) ? await find() : null)
    if (!ref) return 'nothing with that text'
    this.tabsBefore = this.tabs
    this.asked = null
    const answer = await this.call('browser_click', clickArgs(this.session.tools, text, ref))
    if (answer.isError) return problemIn(answer.text)
    await this.followNewTab()
    return null
  }

  /** What opens in a tab of its own is what a person would look at next, also when it takes a moment. */
  private async followNewTab(): Promise<void> {
    if (this.tabsBefore === null || this.tabs <= this.tabsBefore) return
    this.tabsBefore = null
    await this.call('browser_tabs', { action: 'select', index: this.tabs - 1 })
  }

  /** For people. */
  withoutPassword = (text: string): string =>
    this.plain(text.replaceAll(`<secret>${SECRETS.password}</secret>`, 'password'))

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
      const { isError, text } = await this.session.call('browser_run_code_unsafe', {
        code: statusOf(this.address!),
      })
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
