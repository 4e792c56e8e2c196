// The browser that walks the planned scenarios on the address that is validated. It knows steps and pages, and nothing of
// runs or records.

import type { Env } from '../../../core/platform'
import { OS } from '../../../core/platform'
import { which } from '../../../core/process'
import {
  BrowserMissing,
  BrowserRefused,
  type BrowserSession,
  openBrowser,
  startBrowser,
} from '../../../integrations'
import type { Attempt, SignInEntry, TestAccount, ValidationStep } from '../records'
import { problemIn } from './answers'
import { appLocale } from './locale'
import { BrowserPage, type LineLevel, SECRETS } from './page'
import { switchTo } from './scripts'
import { signIn } from './sign-in'
import { failedPage, takeSteps } from './steps'
import { strayed } from './strayed'

/** Neither gets better by trying again. */
export { BrowserMissing, BrowserRefused }

interface BrowserOptions {
  /** The address that is validated. */
  base: string
  /** Where customers are, while another address is validated. */
  production?: string | null
  env: Env
  signal: AbortSignal
  line(text: string, level: LineLevel): void
}

interface ChosenLocale {
  locale: string | null
  from: 'plan' | 'app' | null
}

/** `open` comes first, `dispose` last, also after an `open` that failed. */
export class ValidationBrowser {
  private bin = ''
  private page: BrowserPage | null = null
  private locale: string | null = null
  private account: TestAccount | null = null
  /** The language or the account is another than the server was started with. */
  private isOutdated = false
  /** Since the server's start, somebody has signed in, or tried to. */
  private hasSession = false
  /** Why the browser isn't whose it should be. */
  private wrongSession: string | null = null

  constructor(private readonly options: BrowserOptions) {}

  /** Says which server drives it: "Playwright 1.61.0" */
  async open(): Promise<string> {
    const { env, line } = this.options
    const bin = await which('playwright-mcp', env)
    if (!bin) {
      throw new BrowserMissing(
        `Playwright isn’t installed on ${OS.thisDevice}: install it in Integrations → Playwright.`,
      )
    }
    this.bin = bin
    const onLine = (text: string) => line(text, 'info')
    const { server } = await this.started(openBrowser(bin, { ...this.settings(), onLine }))
    return server ? `${server.name} ${server.version}`.trim() : 'Playwright'
  }

  private settings() {
    const { env, signal } = this.options
    const { username = '', password = '' } = this.account ?? {}
    const secrets = this.account && { [SECRETS.username]: username, [SECRETS.password]: password }
    return { name: 'validation', env, signal, locale: this.locale, secrets }
  }

  private async started(starting: Promise<BrowserSession>): Promise<BrowserSession> {
    const session = await starting.catch(error => {
      throw this.options.signal.aborted ? new Error('Canceled.') : explained(error)
    })
    const { base, production = null, line } = this.options
    this.page = new BrowserPage(session, this.account, line, address => strayed(address, base, production))
    this.isOutdated = false
    this.hasSession = false
    this.wrongSession = null
    return session
  }

  /** Language and account are settled at the server's start: it starts again when it is next needed. */
  private async ready(): Promise<BrowserPage> {
    if (!this.page) throw new Error('The browser isn’t open.')
    if (this.isOutdated) {
      const { session } = this.page
      await session.close()
      await this.started(startBrowser(this.bin, session.channel, this.settings()))
    }
    return this.page
  }

  /** Without a planned language, the one that the product itself serves. */
  async useLocale(planned: string | null): Promise<ChosenLocale> {
    const { base, signal } = this.options
    const locale = planned ?? (await appLocale(base, signal))
    if (locale !== this.locale) this.isOutdated = true
    this.locale = locale
    return { locale, from: planned ? 'plan' : locale ? 'app' : null }
  }

  /** For `signIn`. */
  async useAccount(account: TestAccount | null): Promise<void> {
    const { username, password } = this.account ?? {}
    if (account?.username !== username || account?.password !== password) this.isOutdated = true
    this.account = account
  }

  /** Why nobody is signed in; null when somebody is. */
  async signIn(entry: SignInEntry): Promise<string | null> {
    if (!this.account) return 'No test account.'
    const { base, signal } = this.options
    try {
      const page = await this.ready()
      this.hasSession = true
      const error = await signIn(page, entry, base, signal)
      return signal.aborted ? 'Canceled.' : error
    } catch (error) {
      return (error as Error).message
    }
  }

  /** Who walks the next attempt, which fails when this does. Before anybody has signed in, all are visitors. */
  async as(who: 'user' | 'visitor'): Promise<void> {
    if (!this.hasSession || this.isOutdated) return
    const page = await this.ready()
    const whose = who === 'user' ? 'the user’s session' : 'a visitor’s session'
    page.isUser = who === 'user'
    const { isError, text } = await page.run(switchTo(who, new URL(this.options.base).origin), whose)
    this.wrongSession = isError ? `The browser couldn’t be given ${whose}: ${problemIn(text)}` : null
  }

  /**
   * Walks the steps up to the first that fails, and takes a picture of where it ends; `name` is the picture's. Throws when
   * it was canceled, and when the browser is gone: neither is the product's fault.
   */
  async attempt(name: string, steps: readonly ValidationStep[]): Promise<Attempt> {
    const { base, signal } = this.options
    const page = await this.ready()
    await page.clear()
    const started = performance.now()
    let error = this.wrongSession ?? (await takeSteps(page, steps, base, signal))
    const durationMs = Math.round(performance.now() - started)
    const screenshot = await page.picture(name)
    // The last click may lead somewhere only now.
    error ??= await failedPage(page, steps)
    if (signal.aborted) throw new Error('Canceled.')
    if (page.session.hasEnded) throw new Error('Playwright MCP stopped by itself.')
    // The picture may show something private, and the repository gets it.
    const shown = page.strayed ? null : screenshot
    return { ok: error === null, error, durationMs, screenshot: shown, calls: page.calls }
  }

  /** Never fails. */
  async dispose(): Promise<void> {
    await this.page?.session.close()
    this.page = null
  }
}

function explained(error: Error): Error {
  const { message } = error
  if (error instanceof BrowserMissing) return new BrowserMissing(`${message} See Integrations → Playwright.`)
  if (!(error instanceof BrowserRefused)) return error
  return new BrowserRefused(
    `Playwright MCP refused to start (${message}). Check its version in Integrations → Playwright.`,
  )
}
