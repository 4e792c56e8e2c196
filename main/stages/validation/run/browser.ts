// Starts the browser for a run. If that fails, it tries again.

import { messageOf } from '../../../core/result'
import { retry } from '../../../core/retry'
import { getEnvironment } from '../../../deploy/service'
import { noteSuccessfulUse } from '../../../integrations'
import type { Drive } from '../../common/drive'
import { BrowserMissing, BrowserRefused, ValidationBrowser } from '../browser/browser'
import type { Stage09Memory } from '../memory'
import { log, tell, workOn } from '../store'

const TRIES = 3
const WAIT_MS = 2000

/** The caller has to call `dispose` on the browser. */
export async function openBrowser(
  record: Stage09Memory,
  { run, env, signal }: Drive,
  base: string,
): Promise<ValidationBrowser> {
  workOn(record, 'Opening Playwright…')
  // The browser has to know production's address: it must not end up there, since that may have another version.
  const environment = await getEnvironment(record.project.id, 'production')
  const production = environment.ok ? environment.data.url : null

  const line = (text: string, level: Parameters<typeof tell>[3]) => tell(record, run, text, level)
  const open = async () => {
    const browser = new ValidationBrowser({ base, production, env, signal, line })
    try {
      log(record, run, { type: 'browser', server: await browser.open() })
      noteSuccessfulUse('playwright')
      return browser
    } catch (error) {
      await browser.dispose()
      throw error
    }
  }

  const afterError = (error: unknown, attempt: number) => {
    const prefix = isFinal(error) ? '' : `Playwright didn’t start (try ${attempt} of ${TRIES}): `
    line(prefix + messageOf(error), 'error')
    return isFinal(error) || attempt === TRIES ? null : WAIT_MS * attempt
  }
  return retry(open, { afterError, signal }).catch(error => {
    signal.throwIfAborted()
    if (isFinal(error)) throw error
    throw new Error(`Playwright didn’t start after ${TRIES} tries: ${messageOf(error)}`)
  })
}

/** Whether trying again can't help. */
const isFinal = (error: unknown): boolean =>
  error instanceof BrowserMissing || error instanceof BrowserRefused
