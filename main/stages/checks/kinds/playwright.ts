// The project's own tests of its screens.

import { CHECK_NAME } from '../../build/findings/check-names'
import type { CheckDefinition } from '../records'

/**
 * Gives the check for UI tests its key, name and labels; `run` is async, so its error arrives as a
 * rejected promise.
 */
export const playwright: CheckDefinition = {
  key: 'playwright',
  name: CHECK_NAME.playwright,
  toolId: 'playwright',
  tool: () => 'Playwright',
  queued: () => 'UI tests',
  async run() {
    throw new Error('This check isn’t built yet.')
  },
}
