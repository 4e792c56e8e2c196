// Starts the browser of a run. It may take a second try.

import { setTimeout as sleep } from 'node:timers/promises'
import { getEnvironment } from '../../../deploy/service'
import type { Drive } from '../../common/drive'
import { messageOf } from '../../common/work'
import { BrowserMissing, BrowserRefused, ValidationBrowser } from '../browser/browser'
import type { Stage09Memory } from '../memory'
import { log, tell, workOn } from '../store'

const TRIES = 3
const WAIT_MS = 2000

/** Whoever gets it disposes of it. */
export async function openBrowser(
  r: Stage09Memory,
  { run, env, signal }: Drive,
  base: string,
): Promise<ValidationBrowser> {
  workOn(r, 'Opening Playwright…')
  const environment = await getEnvironment(r.project.id, 'production')
  const production = environment.ok ? environment.data.url : null
  for (let attempt = 1; ; attempt++) {
    const line = (text: string, level: Parameters<typeof tell>[3]) => tell(r, run, text, level)
    const browser = new ValidationBrowser({ base, production, env, signal, line })
    try {
      log(r, run, { type: 'browser', server: await browser.open() })
      return browser
    } catch (error) {
      await browser.dispose()
      signal.throwIfAborted()
      const message = messageOf(error)
      if (error instanceof BrowserMissing || error instanceof BrowserRefused) {
        line(message, 'error')
        throw error
      }
      line(`Playwright didn’t start (try ${attempt} of ${TRIES}): ${message}`, 'error')
      if (attempt === TRIES) throw new Error(`Playwright didn’t start after ${TRIES} tries: ${message}`)
      await sleep(WAIT_MS * attempt, undefined, { signal })
    }
  }
}
