// What the real application is started with for a test or a measurement, and the way into its window.

import { createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { WebDoubles } from '../doubles/web'
import { PATIENCE_MS } from '../patience.mjs'

/** The application's variables: everything that it keeps lies in the folder, and everything that it asks is on this machine. */
export function environment(
  folder: string,
  services: Record<string, string>,
  doubles: Pick<WebDoubles, 'address'>,
  port: number,
): Record<string, string> {
  const outsideServices = [
    'github_api',
    'github_login',
    'github_mcp',
    'cloudflare_mcp',
    'vercel_mcp',
    'slack_api',
    'linear_mcp',
    'figma_mcp',
    'ollama',
  ]
  return {
    PLOVIN_ENV: 'test',
    ...services,
    ...Object.fromEntries(
      outsideServices.map(name => [`PLOVIN_${name.toUpperCase()}_URL`, doubles.address(name)]),
    ),
    PLOVIN_USER_DATA_DIR: join(folder, 'data'),
    PLOVIN_APPS_DIR: join(folder, 'apps'),
    PLOVIN_ECOSYSTEM_DIR: join(folder, 'ecosystem'),
    PLOVIN_SSH_COMMAND: join(folder, 'no-ssh'),
    PLOVIN_SHELL_ENV: 'inherit',
    PLOVIN_DNS_SERVERS: '',
    PLOVIN_TEST_DEBUG_PORT: String(port),
    HOME: join(folder, 'home'),
    // The checks of a product would download one.
    PLAYWRIGHT_SKIP_BROWSER_DOWNLOAD: '1',
  }
}

export async function freePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as { port: number }
  await new Promise(resolve => server.close(resolve))
  return port
}

/** Waits for the application's browser, which listens on the port. Fails once the application has an exit code. */
export async function connect(
  port: number,
  exitCode: () => number | null,
  output: () => string,
): Promise<Browser> {
  const until = Date.now() + PATIENCE_MS
  while (Date.now() < until) {
    if (exitCode() !== null) throw new Error(`The application ended with ${exitCode()}.\n${output()}`)
    const isListening = await fetch(`http://127.0.0.1:${port}/json/version`).then(
      response => response.ok,
      () => false,
    )
    if (isListening) return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: PATIENCE_MS })
    await sleep(50)
  }
  throw new Error(`The application’s window did not open.\n${output()}`)
}

export async function firstPage(browser: Browser): Promise<Page> {
  const [context] = browser.contexts()
  if (!context) throw new Error('The browser has no window.')
  context.setDefaultTimeout(PATIENCE_MS)
  return context.pages()[0] ?? context.waitForEvent('page')
}
