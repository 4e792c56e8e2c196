// What Claude Code has left running when it ends its turn. Tests that take long go on in the background by themselves, and
// Claude Code goes on with its work once they are through; a server never is.

import { type Fields, fieldsOf, listOf, textOf } from '../../../common/json'
import { LINGER_MS } from '../program/run-agent'

/** No command may run longer before Claude Code puts it into the background. */
const BACKGROUND_MS = 10 * 60_000

/** Whatever else it says, of limits or of its own state, is no work. */
const isWork = ({ type, subtype }: Fields): boolean =>
  type === 'assistant' || type === 'user' || (type === 'system' && subtype === 'init')

type Finished = (afterMs?: number) => void

export function followBackground(onWait?: (line: string) => void) {
  let running: string[] = []
  /** Once its turn has ended: when the program has to. */
  let endsBy: number | null = null
  const endsWithin = (ms: number, finished: Finished) => {
    endsBy = Date.now() + ms
    finished(ms)
  }
  return {
    /** Takes each event: is Claude Code at work? */
    take(event: Fields, finished: Finished): boolean {
      if (isWork(event)) {
        endsBy = null
        return true
      }
      const changed = event.subtype === 'background_tasks_changed'
      if (changed) {
        running = listOf(event.tasks).map(task => textOf(fieldsOf(task).description) ?? 'a command')
      }
      if (endsBy !== null) {
        endsWithin(changed && !running.length ? LINGER_MS : Math.max(0, endsBy - Date.now()), finished)
      }
      return false
    },
    ended(finished: Finished): void {
      endsWithin(running.length ? BACKGROUND_MS : LINGER_MS, finished)
      if (running.length) onWait?.(`Waiting for what still runs in the background: ${running.join(', ')}`)
    },
    hasEnded: () => endsBy !== null,
  }
}
