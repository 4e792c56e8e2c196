// Lets each tool have only one operation at a time, as an installation. Another one is refused meanwhile. The user can cancel the
// one that runs, and type into its program.

import { fail, ok, type Result } from '../../core/result'

const LONGEST_LINE = 4096

interface Operation {
  stop: AbortController
  ended: Promise<unknown>
  /** Writes to the program. Null while it doesn't wait for the user. */
  write: ((text: string) => void) | null
}

/** What runs now, by the id of its tool. */
const running = new Map<string, Operation>()

/** What the work of an operation gets. */
interface Turn {
  signal: AbortSignal
  setInput(write: Operation['write']): void
}

export async function exclusive<T>(
  toolId: string,
  work: (turn: Turn) => Promise<Result<T>>,
): Promise<Result<T>> {
  // An operation that was canceled ends in a moment, so the new one waits for that.
  let runningOperation = running.get(toolId)
  while (runningOperation) {
    if (!runningOperation.stop.signal.aborted) {
      return fail('busy', 'Another operation is already running for this tool.')
    }
    await runningOperation.ended
    runningOperation = running.get(toolId)
  }

  let end = () => {}
  const ended = new Promise<void>(resolve => {
    end = resolve
  })
  const operation: Operation = { stop: new AbortController(), ended, write: null }
  running.set(toolId, operation)
  try {
    const setInput = (write: Operation['write']) => {
      operation.write = write
    }
    return await work({ signal: operation.stop.signal, setInput })
  } catch (error) {
    return fail('internal_error', (error as Error).message || 'Unexpected error.')
  } finally {
    running.delete(toolId)
    end()
  }
}

export const cancel = (toolId: string): void => running.get(toolId)?.stop.abort()

export function cancelAll(): void {
  for (const { stop } of running.values()) stop.abort()
}

/** Types a text into the running program, always as one line: a text with several could answer its next question, too. */
export function sendInput(toolId: string, text: string): Result<null> {
  const write = running.get(toolId)?.write
  if (!write) return fail('not_waiting', 'The CLI isn’t waiting for input anymore.')
  const line = text.replace(/[\r\n]+/g, ' ').trim()
  if (!line || line.length > LONGEST_LINE) {
    return fail('validation_failed', 'Paste the code shown in your browser.')
  }
  write(`${line}\n`)
  return ok(null)
}
