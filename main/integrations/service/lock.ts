// One operation at a time for each tool: a second one is refused, and the running one can be canceled and typed to.

import { fail, ok, type Result } from '../../core/result'

const LONGEST_LINE = 4096

interface Operation {
  stop: AbortController
  ended: Promise<unknown>
  /** To the program that waits for a line of the user's. */
  write: ((text: string) => void) | null
}

const runningOperations = new Map<string, Operation>()

interface Turn {
  signal: AbortSignal
  setInput(write: Operation['write']): void
}

export async function exclusive<T>(
  toolId: string,
  work: (turn: Turn) => Promise<Result<T>>,
): Promise<Result<T>> {
  // What was canceled is over in a moment.
  for (
    let runningOperation = runningOperations.get(toolId);
    runningOperation;
    runningOperation = runningOperations.get(toolId)
  ) {
    if (!runningOperation.stop.signal.aborted) {
      return fail('busy', 'Another operation is already running for this tool.')
    }
    await runningOperation.ended
  }
  let end = () => {}
  const ended = new Promise<void>(resolve => {
    end = resolve
  })
  const operation: Operation = { stop: new AbortController(), ended, write: null }
  runningOperations.set(toolId, operation)
  try {
    const setInput = (write: Operation['write']) => {
      operation.write = write
    }
    return await work({ signal: operation.stop.signal, setInput })
  } catch (error) {
    return fail('internal_error', (error as Error).message || 'Unexpected error.')
  } finally {
    runningOperations.delete(toolId)
    end()
  }
}

export const cancel = (toolId: string): void => runningOperations.get(toolId)?.stop.abort()

export function cancelAll(): void {
  for (const { stop } of runningOperations.values()) stop.abort()
}

/** Always one line: what was pasted must not answer a second question. */
export function sendInput(toolId: string, text: string): Result<null> {
  const write = runningOperations.get(toolId)?.write
  if (!write) return fail('not_waiting', 'The CLI isn’t waiting for input anymore.')
  const line = text.replace(/[\r\n]+/g, ' ').trim()
  if (!line || line.length > LONGEST_LINE) {
    return fail('validation_failed', 'Paste the code shown in your browser.')
  }
  write(`${line}\n`)
  return ok(null)
}
