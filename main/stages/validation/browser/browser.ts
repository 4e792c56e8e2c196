// The browser that walks the planned scenarios on the address that is validated. It has a signed-in user's session and a
// visitor's, and switches between them. It knows nothing of runs or records.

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
import { whyStrayed } from './strayed'

/** After these errors, trying again doesn't help. */
export { BrowserMissing, BrowserRefused }

interface BrowserOptions {
  /** The address that is validated. */
  base: string
  /** The address of production, if that isn't the one that is validated: the browser must not end up there. */
  production?: string | null
  env: Env
  signal: AbortSignal
  line(text: string, level: LineLevel): void
}

interface ChosenLocale {
  /** Null: the language of this computer. */
  locale: string | null
  /** Who has named the language. */
  from: 'plan' | 'app' | null
}

/** Call `open` first and `dispose` last, also when `open` has failed. */
export class ValidationBrowser {
  private bin = ''
  private page: BrowserPage | null = null
  private locale: string | null = null
  private account: TestAccount | null = null
  /** Language or account have changed since the server was started, so it has to start again. */
  private isOutdated = false
  /** Somebody has signed in since the server was started, or has tried to. */
  private hasSession = false
  /** Why the browser couldn't be switched to the user's or the visitor's session. Null: it could. */
  private wrongSession: string | null = null

  constructor(private readonly options: BrowserOptions) {}

  /** Starts the browser, and answers the name of its server: "Playwright 1.61.0" */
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
    const { server } = await this.useSession(openBrowser(bin, { ...this.settings(), onLine }))
    return server ? `${server.name} ${server.version}`.trim() : 'Playwright'
  }

  private settings() {
    const { env, signal } = this.options
    const { username = '', password = '' } = this.account ?? {}
    const secrets = this.account && { [SECRETS.username]: username, [SECRETS.password]: password }
    return { name: 'validation', env, signal, locale: this.locale, secrets }
  }

  private async useSession(starting: Promise<BrowserSession>): Promise<BrowserSession> {
    const session = await starting.catch(error => {
      throw this.options.signal.aborted ? new Error('Canceled.') : explainError(error)
    })
    const { base, production = null, line } = this.options
    this.page = new BrowserPage(session, this.account, line, address => whyStrayed(address, base, production))
    this.isOutdated = false
    this.hasSession = false
    this.wrongSession = null
    return session
  }

  /** The page to work with. The server only takes language and account when it starts, so it starts again if they have changed. */
  private async ready(): Promise<BrowserPage> {
    if (!this.page) throw new Error('The browser isn’t open.')
    if (this.isOutdated) {
      const { session } = this.page
      await session.close()
      await this.useSession(startBrowser(this.bin, session.channel, this.settings()))
    }
    return this.page
  }

  /** Chooses the browser's language: the plan's, or else the one in which the product answers. */
  async useLocale(planned: string | null): Promise<ChosenLocale> {
    const { base, signal } = this.options
    const locale = planned ?? (await appLocale(base, signal))
    if (locale !== this.locale) this.isOutdated = true
    this.locale = locale
    if (planned) return { locale, from: 'plan' }
    return { locale, from: locale ? 'app' : null }
  }

  /** Sets the account with which `signIn` signs in. */
  async useAccount(account: TestAccount | null): Promise<void> {
    const { username, password } = this.account ?? {}
    if (account?.username !== username || account?.password !== password) this.isOutdated = true
    this.account = account
  }

  /** Signs in with the account. Answers why that has failed, or null. */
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

  /**
   * Switches to the session with which the next attempt is walked. If that fails, so does the attempt. There is nothing to
   * switch until somebody has signed in.
   */
  async as(who: 'user' | 'visitor'): Promise<void> {
    if (!this.hasSession || this.isOutdated) return
    const page = await this.ready()
    const whose = who === 'user' ? 'the user’s session' : 'a visitor’s session'
    page.isUser = who === 'user'
    const { isError, text } = await page.run(switchTo(who, new URL(this.options.base).origin), whose)
    this.wrongSession = isError ? `The browser couldn’t be given ${whose}: ${problemIn(text)}` : null
  }

  /**
   * Walks the steps up to the first that fails, and takes a screenshot of the last page; `name` is the file's. Throws when the
   * run was canceled or the browser has ended: neither is the product's fault.
   */
  async attempt(name: string, steps: readonly ValidationStep[]): Promise<Attempt> {
    const { base, signal } = this.options
    const page = await this.ready()
    await page.clear()
    const started = performance.now()
    let error = this.wrongSession ?? (await takeSteps(page, steps, base, signal))
    const durationMs = Math.round(performance.now() - started)
    const screenshot = await page.picture(name)
    // The last click may have taken until now to open another page.
    error ??= await failedPage(page, steps)
    if (signal.aborted) throw new Error('Canceled.')
    if (page.session.hasEnded) throw new Error('Playwright MCP stopped by itself.')
    // Screenshots go into the repository. On an address where the browser mustn't be, the page may show something private.
    const safeScreenshot = page.strayReason ? null : screenshot
    return { ok: error === null, error, durationMs, screenshot: safeScreenshot, calls: page.calls }
  }

  /** Ends the browser. Never throws. */
  async dispose(): Promise<void> {
    await this.page?.session.close()
    this.page = null
  }
}

/** Adds to an error of the browser's server where the user can mend it. */
function explainError(error: Error): Error {
  const { message } = error
  if (error instanceof BrowserMissing) return new BrowserMissing(`${message} See Integrations → Playwright.`)
  if (!(error instanceof BrowserRefused)) return error
  return new BrowserRefused(
    `Playwright MCP refused to start (${message}). Check its version in Integrations → Playwright.`,
  )
}
