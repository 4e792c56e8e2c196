// What the page asks for: a name, a password, a yes.

import { resultIn } from './answers'
import type { BrowserPage } from './page'
import { PROBE } from './scripts'

/** What a look at the page finds. */
export interface Probe {
  host: string
  path: string
  /** A field for it is there. */
  user: boolean
  password: boolean
  twoFactor: boolean
  /** A form is being sent. */
  busy: boolean
  consent: boolean
  alert: string | null
}

export async function look(page: BrowserPage): Promise<Probe | null> {
  const { isError, text } = await page.run(PROBE, 'see what the page asks for')
  const result = isError ? null : resultIn(text)
  if (typeof result !== 'string') return null
  try {
    const { host, path, alert, ...asks }: Probe = JSON.parse(result)
    // People are shown the alert, and some pages repeat there what was typed.
    return {
      ...asks,
      host: page.plain(host),
      path: page.plain(path),
      alert: alert && page.withoutPassword(alert),
    }
  } catch {
    return null
  }
}
