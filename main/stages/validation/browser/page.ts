// The page that is open in the browser: reads it, clicks on it, and tells whether it is the page that a scenario has asked for.
// Every call of the browser's server is noted for the trace.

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
import { type NamedStatus, pageIn, patternFor, problemIn, resultIn, snapshotIn, tabsIn } from './answers'
import { BLANK, countOf, statusOf } from './scripts'

export type LineLevel = 'cmd' | 'info' | 'ok' | 'error'

/** The account's values have these names in calls. The server puts in the values when it types, and hides them in its answers. */
export const SECRETS = { username: 'PLOVIN_TEST_USERNAME', password: 'PLOVIN_TEST_PASSWORD' } as const

const LONGEST_TEXT = 2000

/**
 * The server's hint that a page waits for an answer, such as a dialog or a file. Until the page gets one, the browser does
 * nothing else, also for the next scenarios.
 */
const ASKS = /: can be handled by (browser_handle_dialog|browser_file_upload)$/m
/** A page may ask so often in a row. Then it isn't answered any more. */
const MOST_QUESTIONS = 10

/** "shop.example/login" */
const hostAndPath = (address: string): string => {
  const { host, pathname } = URL.parse(address) ?? { host: '', pathname: '' }
  return host + pathname
}

/** How the password looks when it is a part of an address or stands within quotes. */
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
  /** The page's address. Null until a page was opened. */
  address: string | null = null
  /** The page's HTTP status, if it isn't a success. */
  private errorStatus: NamedStatus | null = null
  private tabs = 1
  /** How many tabs there were before the last click. It is null again once the tab that the click has opened is shown. */
  private tabsBefore: number | null = null
  /** Other forms of the password, which have to be hidden here: the server only hides it as it was typed. */
  private readonly passwordForms: readonly string[]
  /** The pages are walked with the signed-in user's session. */
  isUser = false
  /** Pages with a sign-in form, as "shop.example/login": the account was typed in there. */
  readonly signInPages = new Set<string>()
  /** The address that the scenario has opened last. Null after a click, which may lead anywhere. */
  private requestedAddress: string | null = null
  /** The status that the scenario expects of a page, once the page has answered with it. */
  private expected: { status: number; address: string } | null = null

  constructor(
    readonly session: BrowserSession,
    private readonly account: TestAccount | null,
    private readonly line: (text: string, level: LineLevel) => void,
    /** Why pages at an address don't count. Null: they do. */
    private readonly whyStrayed: (address: string) => string | null,
  ) {
    this.passwordForms = account ? otherForms(account.password) : []
  }

  /** Opens an empty page, and forgets what the attempt before has seen. */
  async clear(): Promise<void> {
    await this.askAndHandleDialogs('browser_run_code_unsafe', { code: BLANK })
    this.calls = []
    this.address = null
    this.errorStatus = null
    this.expected = null
    this.requestedAddress = null
  }

  /** The page's path, for messages. */
  get where(): string {
    if (!this.address) return 'the page'
    return URL.canParse(this.address) ? new URL(this.address).pathname : this.address
  }

  /** "404 Not Found". Null: the page answers as the scenario expects. */
  get failure(): string | null {
    if (!this.errorStatus || this.errorStatus.status < 400) return null
    const isExpected =
      this.expected?.status === this.errorStatus.status && this.expected.address === this.address
    return isExpected ? null : this.errorStatus.text
  }

  /** Whether the browser shows its own error page, because the address couldn't be opened. */
  get isDead(): boolean {
    return this.address?.startsWith('chrome-error:') ?? false
  }

  /** Why the page doesn't count: it isn't of the version that is validated. Null: it counts. */
  get strayReason(): string | null {
    return this.address && this.whyStrayed(this.address)
  }

  /** Whether a signed-in user was redirected to a page with a sign-in form. */
  get isSentToSignIn(): boolean {
    if (!this.isUser || !this.requestedAddress || !this.address) return false
    const place = hostAndPath(this.address)
    return place !== hostAndPath(this.requestedAddress) && this.signInPages.has(place)
  }

  /** Runs a script in the page. The log shows its purpose in place of the script. */
  run = (code: string, purpose: string): Promise<BrowserAnswer> =>
    this.call('browser_run_code_unsafe', { code }, `(${purpose})`)

  /**
   * Calls a tool of the browser's server. `logText` is shown in the log for the arguments. Never throws: errors are answers,
   * too.
   */
  async call(
    tool: string,
    args: Record<string, unknown> = {},
    logText = JSON.stringify(args),
  ): Promise<BrowserAnswer> {
    this.line(`${tool} ${logText}`, 'cmd')
    return this.askAndHandleDialogs(tool, args)
  }

  /** Calls a tool, and answers all dialogs that the page then shows. */
  private async askAndHandleDialogs(tool: string, args: Record<string, unknown>): Promise<BrowserAnswer> {
    const answer = await this.ask(tool, args)
    let { text } = answer
    for (let handled = 0; handled < MOST_QUESTIONS; handled++) {
      const handler = ASKS.exec(text)?.[1]
      // If a dialog was in the way, the call itself is still to be done.
      if (!handler) return handled > 0 && answer.isError ? this.ask(tool, args) : answer
      // A dialog is accepted. A file upload without arguments chooses no file.
      text = (await this.ask(handler, handler === 'browser_handle_dialog' ? { accept: true } : {})).text
    }
    return answer
  }

  private async ask(tool: string, args: Record<string, unknown>): Promise<BrowserAnswer> {
    const calledAt = new Date().toISOString()
    const started = performance.now()
    const answer = await this.session
      .call(tool, args)
      .catch((error: Error) => ({ text: error.message, isError: true, image: null }))
    const ms = Math.round(performance.now() - started)
    for (const form of this.passwordForms) {
      answer.text = answer.text.replaceAll(form, `<secret>${SECRETS.password}</secret>`)
    }
    this.calls.push({
      at: calledAt,
      tool,
      args,
      ms,
      ok: !answer.isError,
      text: answer.text.slice(0, LONGEST_TEXT),
    })

    const page = pageIn(answer.text)
    if (page) {
      this.address = this.plain(page.address)
      this.errorStatus = page.namedStatus
      this.tabs = tabsIn(answer.text)
    }
    return answer
  }

  /**
   * Puts the account's values back into a text. The server hides them everywhere, also in the middle of a word or an address
   * that only happens to have the same letters. Use this only to compare: what is shown or noted keeps the values hidden.
   */
  plain(text: string): string {
    if (!this.account) return text
    const { username, password } = this.account
    return text
      .replaceAll(`<secret>${SECRETS.password}</secret>`, () => password)
      .replaceAll(`<secret>${SECRETS.username}</secret>`, () => username)
  }

  /** Opens an address. Answers why that has failed, or null: a page with an error status was opened, too. */
  async open(address: string): Promise<string | null> {
    this.requestedAddress = address
    this.tabsBefore = null
    const { isError, text } = await this.call('browser_navigate', { url: address })
    if (isError) return problemIn(text)
    // When the address is a download, the browser stays on the empty page.
    if (!pageIn(text) || this.address === 'about:blank') this.address = address
    return null
  }

  /** The page's elements, as a text. */
  private async look(): Promise<string> {
    // The last click may have opened a tab only after a while. The page behind it isn't drawn any more, so the new tab is
    // looked at.
    if (this.tabsBefore !== null) {
      const open = await this.session.call('browser_tabs', { action: 'list' }).catch(() => null)
      if (open && !open.isError) this.tabs = tabsIn(open.text)
      await this.followNewTab()
    }
    const { isError, text } = await this.call('browser_snapshot')
    return isError ? '' : this.plain(snapshotIn(text))
  }

  /** Whether the text stands on the page, also as the name of an element. The page's title and address don't count. */
  async shows(text: string): Promise<boolean> {
    const pattern = patternFor(text)
    const regExp = new RegExp(pattern, 'iu')
    const isThere = async () =>
      pageElements(await this.look()).some(element => regExp.test(element.name) || regExp.test(element.text))
    if (await isThere()) return true
    if (this.failure) return false
    const hasAppeared = await this.waitFor(text)
    if (await isThere()) return true
    if (!hasAppeared) return false
    // The browser has found the text. It may be spread over several elements, or have been found within other words.
    const { isError, text: answer } = await this.run(countOf(pattern), 'look for the whole text')
    return !isError && Number(resultIn(answer)) > 0
  }

  /** Clicks the link or button with that text. Answers why that has failed, or null. */
  async click(text: string): Promise<string | null> {
    const find = async () => refFor(await this.look(), text)
    const ref = (await find()) ?? ((await this.waitFor(text)) ? await find() : null)
    if (!ref) return 'nothing with that text'
    this.tabsBefore = this.tabs
    this.requestedAddress = null
    const answer = await this.call('browser_click', clickArgs(this.session.tools, text, ref))
    if (answer.isError) return problemIn(answer.text)
    await this.followNewTab()
    return null
  }

  /** If the last click has opened a new tab, goes on there, as a person would. */
  private async followNewTab(): Promise<void> {
    if (this.tabsBefore === null || this.tabs <= this.tabsBefore) return
    this.tabsBefore = null
    await this.call('browser_tabs', { action: 'select', index: this.tabs - 1 })
  }

  /** A text for people: the username can be read, and the password can't. */
  withoutPassword = (text: string): string =>
    this.plain(text.replaceAll(`<secret>${SECRETS.password}</secret>`, 'password'))

  /** Waits until the text appears. Answers false when it doesn't within the server's time limit. */
  private async waitFor(text: string): Promise<boolean> {
    if (!this.session.tools.some(({ name }) => name === 'browser_wait_for')) return false
    return !(await this.call('browser_wait_for', { text })).isError
  }

  /** Compares the page's HTTP status. Answers null when it is the expected one, or else the real one. */
  async expect(status: number): Promise<string | null> {
    const calledAt = new Date().toISOString()
    const started = performance.now()
    const { origin, pathname } = new URL(this.address!)
    const url = origin + pathname
    const actual = this.errorStatus ? `${this.errorStatus.status}` : await this.askStatus()
    const ok = actual === `${status}`
    if (ok) this.expected = { status, address: this.address! }
    const ms = Math.round(performance.now() - started)
    this.calls.push({ at: calledAt, tool: 'http_get', args: { url }, ms, ok, text: actual })
    this.line(`GET ${url} → ${actual}`, ok ? 'ok' : 'error')
    return ok ? null : actual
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

  /** A screenshot as PNG. Null: no page was opened, or it has failed. */
  async picture(name: string): Promise<Uint8Array | null> {
    if (!this.address) return null
    const file = `${name}.png`
    const { isError, image } = await this.call('browser_take_screenshot', { type: 'png', filename: file })
    if (isError) return null
    return image ?? readFile(join(this.session.folder, file)).catch(() => null)
  }
}
