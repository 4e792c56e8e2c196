// The terminal of a check or a fix: shown on the screen while it runs, and written into the run's log.

import { OS } from '../../../core/platform'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { isLost } from '../../common/work'
import type { Stage07Memory } from '../memory'
import type { LineLevel, LiveTerminal, OutputLine } from '../records'
import { store } from '../store'
import { addLine, MAX_LINES } from './output'

/** How often new lines are written into the log. */
const WRITE_EVERY_MS = 2500
/** How many lines of one terminal the log takes. */
const MOST_LOGGED = 2 * MAX_LINES

/** The text must be without secrets. */
export type AddLine = (text: string, level?: LineLevel) => void

/** Shows a terminal on the screen. Nothing of it is written into the log. */
export function showTerminal(record: Stage07Memory, live: LiveTerminal): AddLine {
  record.live = live
  return (text, level) => {
    addLine(live.lines, text, level)
    store.emit(record)
  }
}

/** Shows a terminal while `work` goes on, and writes its lines into the run's log under `logKey`. */
export async function withTerminal<T>(
  record: Stage07Memory,
  { run, signal }: Pick<Drive, 'run' | 'signal'>,
  { logKey, ...live }: LiveTerminal & { logKey: string },
  work: (add: AddLine) => Promise<T>,
): Promise<T> {
  const showLine = showTerminal(record, live)
  let newLines: OutputLine[] = []
  let loggedCount = 0
  const writeNewLines = () => {
    if (isLost(signal) || loggedCount > MOST_LOGGED) return
    loggedCount += newLines.length
    if (loggedCount > MOST_LOGGED) {
      addLine(
        newLines,
        `… the rest of the output is only on ${OS.thisDevice} (too long for the run log).`,
        'warn',
      )
    }
    store.log(record, run, line.terminal(logKey, newLines))
    newLines = []
  }

  const timer = setInterval(writeNewLines, WRITE_EVERY_MS).unref()
  try {
    return await work((text, level) => {
      showLine(text, level)
      addLine(newLines, text, level)
    })
  } finally {
    clearInterval(timer)
    writeNewLines()
  }
}
