// Measures how long work takes, and ends what takes too long.

/**
 * A signal that fires after the time, or as soon as one of the given signals does. `AbortSignal.timeout` won't do: joined with
 * another signal by `AbortSignal.any`, here or by whoever gets it, it may be lost when memory is cleaned up, and never fire.
 */
export function within(ms: number, ...signals: (AbortSignal | null | undefined)[]): AbortSignal {
  const limit = new AbortController()
  const end = () => limit.abort(new DOMException('It took too long.', 'TimeoutError'))
  setTimeout(end, ms).unref()
  return AbortSignal.any([limit.signal, ...signals.filter(signal => signal != null)])
}

/** What the work gives; null when it takes longer, and when it fails. */
export function inTime<T>(ms: number, work: Promise<T>): Promise<T | null> {
  let timer: NodeJS.Timeout
  const timeout = new Promise<null>(resolve => {
    timer = setTimeout(resolve, ms, null)
  })
  return Promise.race([work.catch(() => null), timeout]).finally(() => clearTimeout(timer))
}

/** Stops waiting for the work when the signal fires, and rejects. The work itself isn't stopped by that. */
export function unlessAborted<T>(signal: AbortSignal | undefined, work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal?.reason)
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop)
    // The listener has to go: a signal may live as long as a whole stage's work, which waits again and again.
    work.finally(() => signal?.removeEventListener('abort', stop)).then(resolve, reject)
  })
}

/** What the work gives, with the time that it took. */
export async function timed<T extends object>(work: () => Promise<T>): Promise<T & { latencyMs: number }> {
  const startedAt = performance.now()
  const result = await work()
  return { ...result, latencyMs: Math.round(performance.now() - startedAt) }
}
