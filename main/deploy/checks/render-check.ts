// The last question of every smoke test: does a person who opens the address see a page?

import { OS } from '../../core/platform'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { browserCheck } from './browser-check'

interface RenderedPage {
  title: string | null
}

/**
 * Throws when the page doesn't open, or the browser doesn't start. Null: Playwright isn't installed. `homeUrl` is for a home page that needs more
 * than its plain address, such as a secret that lets the browser in.
 */
export async function renderCheck(
  { env, signal, add, activity }: Pick<StepContext, 'env' | 'signal' | 'add' | 'activity'>,
  base: string,
  homeUrl?: string,
): Promise<RenderedPage | null> {
  activity('Opening the home page in a headless browser…')
  const page = await browserCheck(homeUrl ?? `${base}/`, env, signal, line => add(line))
  throwIfCanceled(signal)

  if (!page) {
    add('Playwright isn’t installed (Integrations → Playwright): HTTP checks only.', 'warn')
    return null
  }
  const { title, error, ms, tooling: hasBrowserFailed } = page
  if (error === null) {
    add(`browser_navigate ${base}/ → “${title ?? 'no title'}” in ${(ms / 1000).toFixed(1)} s`, 'ok')
    return { title }
  }

  add(`browser_navigate ${base}/ → ${error}`, 'error')
  if (!hasBrowserFailed) {
    throw new StepError(`The home page doesn’t render: ${error}`, [
      'The page loads but a script or asset fails (open it to see the console).',
    ])
  }
  throw new StepError(
    `Playwright’s headless browser didn’t start: ${error}`,
    [
      `The app answered the HTTP checks; Playwright couldn’t open a browser on ${OS.thisDevice}. Install Chrome for Testing in Integrations → Playwright (or check the internet connection for its download), then retry the smoke test.`,
    ],
    { toolId: 'playwright', code: 'no_browser' },
  )
}
