// The browser that walks the planned scenarios on the address that is validated. It knows steps and pages, and nothing of
// runs or records.

import type { Env } from '../../../core/platform'
import type { Attempt, SignInEntry, TestAccount, ValidationStep } from '../records'

/** Playwright, or a browser for it, isn't there: trying again doesn't help. */
export class BrowserMissing extends Error {}

/** Playwright's server doesn't take what it is started with: trying again doesn't help. */
export class BrowserRefused extends Error {}

export type LineLevel = 'cmd' | 'info' | 'ok' | 'error'

export interface BrowserOptions {
  /** The address that is validated. */
  base: string
  env: Env
  signal: AbortSignal
  line(text: string, level: LineLevel): void
}

export interface ChosenLocale {
  locale: string | null
  from: 'plan' | 'app' | null
}

/** `open` comes first, `dispose` last, also after an `open` that failed. */
export class ValidationBrowser {
  constructor(readonly options: BrowserOptions) {}

  /** Says which server drives it: "Playwright 1.61.0" */
  async open(): Promise<string> {
    throw new Error('The browser isn’t open.')
  }

  /** Without a planned language, the one that the product itself serves. */
  async useLocale(planned: string | null): Promise<ChosenLocale> {
    return { locale: planned, from: planned ? 'plan' : null }
  }

  /** For `signIn`. */
  async useAccount(_account: TestAccount | null): Promise<void> {}

  /** Why nobody is signed in; null when somebody is. */
  async signIn(_entry: SignInEntry): Promise<string | null> {
    return 'No test account.'
  }

  /** Who walks the next attempt. Does nothing before anybody has signed in. */
  async as(_who: 'user' | 'visitor'): Promise<void> {}

  /** Walks the steps up to the first that fails. Throws only when it was canceled. `name` is the picture's. */
  async attempt(_name: string, _steps: readonly ValidationStep[]): Promise<Attempt> {
    throw new Error('The browser isn’t open.')
  }

  /** Never fails. */
  async dispose(): Promise<void> {}
}
