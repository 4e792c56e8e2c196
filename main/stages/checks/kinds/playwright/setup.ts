// What keeps UI tests from running that isn't the product's fault: no agent can mend it, and each test would fail alike.

import { within } from '../../../../core/time-limit'
import type { Found } from '../../../common/records'
import { setupFinding } from '../../findings/finding'
import type { PlaywrightReport } from './report'

const AGAIN = 'then run Playwright again.'

/** Only in Playwright's own words: the product's pages and tests may speak of the same things. */
const PROBLEMS: readonly { said: RegExp; what: string; title: string; hint: string }[] = [
  {
    said: /^(?:Error: )?browserType\.launch\w*: Executable doesn't exist at /m,
    what: 'browser',
    title: 'The browser for the UI tests isn’t installed',
    hint: `Run \`npx playwright install\` in the repository, ${AGAIN}`,
  },
  {
    said: /^(?:Error: )?browserType\.launch\w*: Chromium distribution '[^']+' is not found/m,
    what: 'channel',
    title: 'The browser that the Playwright config names isn’t installed',
    hint: `Install it (the log says which one), ${AGAIN}`,
  },
  {
    said: /^(?:Error: )?browserType\.launch\w*:[\s═╔╗║]*Host system is missing dependencies/m,
    what: 'libraries',
    title: 'This computer lacks libraries that the browser needs',
    hint: `Run \`sudo npx playwright install-deps\` in the repository, ${AGAIN}`,
  },
  {
    said: /^(?:Error: )?http\S+ is already used, make sure that nothing is running on the port/m,
    what: 'port',
    title: 'Another program has the port that the UI tests start the app on',
    hint: `Stop it (the log names the address), ${AGAIN} Its answers would say nothing about this code.`,
  },
]

const ANSWER_MS = 2000

/**
 * Where the settings allow it, Playwright tests whatever answers at the app's address, and says nothing of it. Its own server has
 * ended with it, so who still answers is another program. `settings` is the text of its configuration.
 */
export async function foreignServerError(
  { config }: PlaywrightReport,
  settings: string,
  signal: AbortSignal,
): Promise<{ message: string } | null> {
  const { reuseExistingServer, port, url = port && `http://localhost:${port}` } = config?.webServer ?? {}
  const own = reuseExistingServer && url ? [url] : []
  const end = within(ANSWER_MS, signal)
  const answering = await Promise.all(
    (config?.webServer ? own : addressesIn(settings)).map(address =>
      fetch(address, { redirect: 'manual', signal: end }).then(
        async ({ body }) => {
          await body?.cancel()
          return address
        },
        () => null,
      ),
    ),
  )
  const stranger = answering.find(Boolean)
  return stranger
    ? { message: `${stranger} is already used, make sure that nothing is running on the port.` }
    : null
}

const ADDRESS =
  /\burl: *['"`](https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1\])[:/][^'"`]*)|\bport: *(\d+)/g

/** Where the app has several servers, the report names none of them. */
function addressesIn(settings: string): string[] {
  const inUse = settings.replace(/^[ \t]*\/\/.*$/gm, '')
  return /\breuseExistingServer: *true\b/.test(inUse)
    ? Array.from(inUse.matchAll(ADDRESS), ([, url, port]) => url ?? `http://localhost:${port}`)
    : []
}

export const isSetupProblem = (message: string): boolean => PROBLEMS.some(({ said }) => said.test(message))

export const setupFindings = (messages: readonly string[]): Found[] =>
  PROBLEMS.filter(({ said }) => messages.some(message => said.test(message))).map(({ what, title, hint }) =>
    setupFinding(`playwright.${what}`, title, hint),
  )

/** "…/ms-playwright/chromium_headless_shell-1260/…" */
const BROWSER_FOLDER = /Executable doesn't exist at .*?[\\/](chromium|firefox|webkit)[a-z_]*-\d+[\\/]/

/** What Playwright can download. Null: nothing is missing. Empty: it doesn't say what. */
export function missingBrowsers(messages: readonly string[]): string[] | null {
  const missing = messages.filter(message => PROBLEMS[0]!.said.test(message))
  if (!missing.length) return null
  return [...new Set(missing.flatMap(message => BROWSER_FOLDER.exec(message)?.[1] ?? []))]
}
