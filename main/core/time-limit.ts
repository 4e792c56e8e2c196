// Measures how long work takes, and ends what takes too long.

/**
 * Fires after the time, or as soon as one of the signals does. The platform's own limit is lost once memory has been
 * cleaned up when `AbortSignal.any` joins it with another signal, here or wherever it is handed to: then it never fires.
 */
export function within(ms: number, ...signals: (AbortSignal | null | undefined)[]): AbortSignal {
  const limit = new AbortController()
  const end = () => limit.abort(new DOMException('It took too long.', 'TimeoutError'))
  setTimeout(end, ms).unref()
  return AbortSignal.any([limit.signal, ...signals.filter(signal => signal != null)])
}

/** Null when it takes longer, and when it fails. */
export function inTime<T>(ms: number, work: Promise<T>): Promise<T | null> {
  let timer: NodeJS.Timeout
  const late = new Promise<null>(resolve => {
    timer = setTimeout(resolve, ms, null)
  })
  return Promise.race([work.catch(() => null), late]).finally(() => clearTimeout(timer))
}

/** What isn't to be waited for any more goes on by itself. */
export function unlessAborted<T>(signal: AbortSignal | undefined, work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal?.reason)
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop)
    // A signal lives as long as the work of a whole stage, which waits again and again.
    work.finally(() => signal?.removeEventListener('abort', stop)).then(resolve, reject)
  })
}

/** What the work gives, with the time that it took. */
export async function timed<T extends object>(work: () => Promise<T>): Promise<T & { latencyMs: number }> {
  const started = performance.now()
  const result = await work()
  return { ...result, latencyMs: Math.round(performance.now() - started) }
}
