// What Claude Code has left running when it ends its turn. Tests that take long go on in the background by themselves, and
// Claude Code goes on with its work once they are through; a server never is.

import { type Fields, fieldsOf, listOf, textOf } from '../../../common/json'
import { LINGER_MS } from '../program/run-agent'

/** No command may run longer before Claude Code puts it into the background. */
const BACKGROUND_MS = 10 * 60_000

/** Whether the event shows that the agent works. Other events tell of usage limits or of the program's own state. */
const isWork = ({ type, subtype }: Fields): boolean =>
  type === 'assistant' || type === 'user' || (type === 'system' && subtype === 'init')

/** Ends the program after that time, unless it says something before. */
type Finished = (afterMs?: number) => void

export function followBackground(onWait?: (line: string) => void) {
  let runningTasks: string[] = []
  /** When the program will be ended, as a time in milliseconds. Null while the agent works. */
  let endsBy: number | null = null

  const endsWithin = (ms: number, finished: Finished) => {
    endsBy = Date.now() + ms
    finished(ms)
  }

  return {
    /** Has to hear every event. Answers whether it shows the agent at work. */
    take(event: Fields, finished: Finished): boolean {
      if (isWork(event)) {
        endsBy = null
        return true
      }
      const hasNewList = event.subtype === 'background_tasks_changed'
      if (hasNewList) {
        runningTasks = listOf(event.tasks).map(task => textOf(fieldsOf(task).description) ?? 'a command')
      }
      if (endsBy !== null) {
        const remainingMs = Math.max(0, endsBy - Date.now())
        endsWithin(hasNewList && !runningTasks.length ? LINGER_MS : remainingMs, finished)
      }
      return false
    },
    noteTurnEnd(finished: Finished): void {
      endsWithin(runningTasks.length ? BACKGROUND_MS : LINGER_MS, finished)
      if (runningTasks.length) {
        onWait?.(`Waiting for what still runs in the background: ${runningTasks.join(', ')}`)
      }
    },
    hasEnded: () => endsBy !== null,
  }
}
