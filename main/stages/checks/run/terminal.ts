// The terminal of a check or a fix: on the screen while it goes on, and in the run's log.

import { OS } from '../../../core/platform'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { isLost } from '../../common/work'
import type { Stage07Memory } from '../memory'
import type { LineLevel, LiveTerminal, OutputLine } from '../records'
import { store } from '../store'
import { addLine, MAX_LINES } from './output'

const WRITTEN_MS = 2500
const MOST_WRITTEN = 2 * MAX_LINES

export type AddLine = (text: string, level?: LineLevel) => void

/** Shown alone. The lines are without secrets already. */
export function showTerminal(record: Stage07Memory, live: LiveTerminal): AddLine {
  record.live = live
  return (text, level) => {
    addLine(live.lines, text, level)
    store.emit(record)
  }
}

/** Shown, and written into the log under the key. */
export async function withTerminal<T>(
  record: Stage07Memory,
  { run, signal }: Pick<Drive, 'run' | 'signal'>,
  { logged, ...live }: LiveTerminal & { logged: string },
  work: (add: AddLine) => Promise<T>,
): Promise<T> {
  const shown = showTerminal(record, live)
  let waiting: OutputLine[] = []
  let written = 0
  const write = () => {
    if (isLost(signal) || written > MOST_WRITTEN) return
    written += waiting.length
    if (written > MOST_WRITTEN) {
      addLine(
        waiting,
        `… the rest of the output is only on ${OS.thisDevice} (too long for the run log).`,
        'warn',
      )
    }
    store.log(record, run, line.terminal(logged, waiting))
    waiting = []
  }
  const timer = setInterval(write, WRITTEN_MS).unref()
  try {
    return await work((text, level) => {
      shown(text, level)
      addLine(waiting, text, level)
    })
  } finally {
    clearInterval(timer)
    write()
  }
}
