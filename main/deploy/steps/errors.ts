// How a step ends that can't do what it was meant to.

/** Which tool is to blame. Without an id it is the step's own; null: none is. */
export interface ToolFailure {
  toolId?: string | null
  /** It didn't answer. */
  unreachable?: boolean
  latencyMs?: number
}

/** The message is a whole sentence for the user. */
export class StepError extends Error {
  /** Likely ones, shown below the failed step. */
  readonly causes: readonly string[]
  readonly failure: ToolFailure

  constructor(message: string, causes: readonly string[] = [], failure: ToolFailure = {}) {
    super(message)
    this.causes = causes
    this.failure = failure
  }
}

/** The user has stopped it, or the application ends. */
export class Canceled extends Error {}

export function throwIfCanceled(signal: AbortSignal): void {
  if (signal.aborted) throw new Canceled()
}
