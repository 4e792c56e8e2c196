// Recognises tests that have failed because this computer lacks the browser that they open. No agent can mend that in the code.

import type { Found } from '../../common/records'
import { setupFinding } from '../findings/finding'

/** By the tools' own messages: Karma's two, Puppeteer's, Cypress's */
const MISSING = [
  /No binary for \w+ browser on your platform/,
  /Cannot start \w+\s+Can not find the binary/,
  /Could not find (?:Chrome|Firefox|chrome-headless-shell) \(ver\. /,
  /the Cypress binary is missing/,
]

export const lacksBrowser = (text: string): boolean => MISSING.some(message => message.test(text))

export const needsBrowser = (): Found =>
  setupFinding(
    'browser',
    'The browser that the tests open isn’t installed',
    'Install it (the log says which one, and where it’s looked for), then run the check again.',
  )
