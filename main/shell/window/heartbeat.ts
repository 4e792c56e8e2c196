// Notices a page that doesn't answer any more, as one whose script runs in circles, and tells when it answers again.

import type { Page } from '../browser/page'
import type { PageEvent } from '../types'

const INTERVAL_MS = 5000
/** So many questions without an answer, which is half a minute, and the page counts as unresponsive. */
const UNRESPONSIVE = 6

interface Heartbeat {
  /** A new page is there: what the one before owed doesn't count. */
  reset(): void
  stop(): void
}

/** `pageToAsk` answers null while there is no page that could answer. */
export function createHeartbeat(pageToAsk: () => Page | null, tell: (event: PageEvent) => void): Heartbeat {
  let unanswered = 0

  const timer = setInterval(() => {
    const page = pageToAsk()
    if (!page) return
    unanswered++
    if (unanswered === UNRESPONSIVE) tell({ type: 'unresponsive' })
    page.session.send('Runtime.evaluate', { expression: '0' }).then(
      () => {
        if (unanswered >= UNRESPONSIVE) tell({ type: 'responsive' })
        unanswered = 0
      },
      () => {},
    )
  }, INTERVAL_MS)
  timer.unref()

  return {
    reset() {
      unanswered = 0
    },
    stop: () => clearInterval(timer),
  }
}
