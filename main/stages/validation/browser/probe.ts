// Finds out what a page asks for while somebody signs in: a name, a password, a consent.

import { resultIn } from './answers'
import type { BrowserPage } from './page'
import { PROBE } from './scripts'

export interface Probe {
  host: string
  path: string
  /** The page has a field for the username, the password or a verification code. */
  user: boolean
  password: boolean
  twoFactor: boolean
  /** A form is being sent: its fields are disabled. */
  busy: boolean
  /** The page has a button such as "Allow". */
  consent: boolean
  /** The text of an error or a notice on the page. */
  alert: string | null
}

/** Null: the browser didn't answer. */
export async function probePage(page: BrowserPage): Promise<Probe | null> {
  const { isError, text } = await page.run(PROBE, 'see what the page asks for')
  const result = isError ? null : resultIn(text)
  if (typeof result !== 'string') return null
  try {
    const { host, path, alert, ...asks }: Probe = JSON.parse(result)
    // The alert is shown to people, and some pages repeat in it what was typed.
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
