// Recognises what keeps the UI tests from running and isn't the product's fault, as a missing browser. No agent can fix that in the code, and
// every test would fail for the same reason.

import type { Env } from '../../../../core/platform'
import { within } from '../../../../core/time-limit'
import type { Found } from '../../../common/records'
import type { CheckContext } from '../../definition'
import { setupFinding } from '../../findings/finding'
import type { PlaywrightReport, WebServer } from './report'

const AGAIN = 'then run Playwright again.'

interface SetupProblem {
  /** Only fits Playwright's own messages: the product's pages and tests may speak of the same things in other words. */
  message: RegExp
  /** Ends the finding's rule. */
  topic: string
  title: string
  hint: string
}

const MISSING_BROWSER: SetupProblem = {
  message: /^(?:Error: )?browserType\.launch\w*: Executable doesn't exist at /m,
  topic: 'browser',
  title: 'The browser for the UI tests isn’t installed',
  hint: `Run \`npx playwright install\` in the repository, ${AGAIN}`,
}

const PROBLEMS: readonly SetupProblem[] = [
  MISSING_BROWSER,
  {
    message: /^(?:Error: )?browserType\.launch\w*: Chromium distribution '[^']+' is not found/m,
    topic: 'channel',
    title: 'The browser that the Playwright config names isn’t installed',
    hint: `Install it (the log says which one), ${AGAIN}`,
  },
  {
    message: /^(?:Error: )?browserType\.launch\w*:[\s═╔╗║]*Host system is missing dependencies/m,
    topic: 'libraries',
    title: 'This computer lacks libraries that the browser needs',
    hint: `Run \`sudo npx playwright install-deps\` in the repository, ${AGAIN}`,
  },
  {
    message: /^(?:Error: )?http\S+ is already used, make sure that nothing is running on the port/m,
    topic: 'port',
    title: 'Another program has the port that the UI tests start the app on',
    hint: `Stop it (the log names the address), ${AGAIN} Its answers would say nothing about this code.`,
  },
]

const ANSWER_MS = 2000

/**
 * The error when another program answers at the app's address. Where the settings allow it, Playwright tests that program without saying so.
 * This is asked after the run: the server that Playwright has started itself has ended by then. `settings` is the text of the configuration.
 * Null: no other program answers.
 */
export async function foreignServerError(
  { config }: Pick<PlaywrightReport, 'config'>,
  settings: string,
  signal: AbortSignal,
): Promise<{ message: string } | null> {
  const server = config?.webServer
  const addresses = server ? reusedAddress(server) : addressesIn(settings)
  const timeLimit = within(ANSWER_MS, signal)
  const answering = await Promise.all(
    addresses.map(address =>
      fetch(address, { redirect: 'manual', signal: timeLimit }).then(
        async ({ body }) => {
          await body?.cancel()
          return address
        },
        () => null,
      ),
    ),
  )
  const foreignAddress = answering.find(Boolean)
  return foreignAddress
    ? { message: `${foreignAddress} is already used, make sure that nothing is running on the port.` }
    : null
}

/** The app's address, if Playwright may take a server that runs there already. */
function reusedAddress({ reuseExistingServer, url, port }: WebServer): string[] {
  const address = url ?? (port && `http://localhost:${port}`)
  return reuseExistingServer && address ? [address] : []
}

const ADDRESS =
  /\burl: *['"`](https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1\])[:/][^'"`]*)|\bport: *(\d+)/g

/** The addresses in the settings' text. When an app has several servers, the report names none of them. */
function addressesIn(settings: string): string[] {
  const withoutComments = settings.replace(/^[ \t]*\/\/.*$/gm, '')
  return /\breuseExistingServer: *true\b/.test(withoutComments)
    ? Array.from(withoutComments.matchAll(ADDRESS), ([, url, port]) => url ?? `http://localhost:${port}`)
    : []
}

export const isSetupProblem = (message: string): boolean =>
  PROBLEMS.some(problem => problem.message.test(message))

export const setupFindings = (messages: readonly string[]): Found[] =>
  PROBLEMS.filter(problem => messages.some(message => problem.message.test(message))).map(
    ({ topic, title, hint }) => setupFinding(`playwright.${topic}`, title, hint),
  )

/**
 * Downloads the browsers that are missing by Playwright's own messages. Answers whether there are any, and they are there now. `program` is
 * the product's own Playwright.
 */
export async function downloadBrowsers(
  { env, signal, timeoutMs, log, exec }: Pick<CheckContext, 'env' | 'signal' | 'timeoutMs' | 'log' | 'exec'>,
  program: string,
  messages: readonly string[],
): Promise<boolean> {
  const browsers = missingBrowsers(messages)
  if (!browsers || !mayDownload(env) || signal.aborted) return false
  log('Installing the browsers this Playwright version needs…')
  const { code } = await exec(program, ['install', ...browsers], { timeoutMs, env })
  return code === 0
}

/** Whether browsers may be downloaded. Playwright itself only minds this variable while its package is installed. */
const mayDownload = ({ PLAYWRIGHT_SKIP_BROWSER_DOWNLOAD: skip }: Env): boolean =>
  !skip || ['0', 'false'].includes(skip)

/** "…/ms-playwright/chromium_headless_shell-1260/…" */
const BROWSER_FOLDER = /Executable doesn't exist at .*?[\\/](chromium|firefox|webkit)[a-z_]*-\d+[\\/]/

/** The browsers that Playwright has to download: "chromium". Null: none is missing. Empty: it doesn't say which, and means all. */
function missingBrowsers(messages: readonly string[]): string[] | null {
  const missing = messages.filter(message => MISSING_BROWSER.message.test(message))
  if (!missing.length) return null
  return [...new Set(missing.flatMap(message => BROWSER_FOLDER.exec(message)?.[1] ?? []))]
}
