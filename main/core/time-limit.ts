// Ends work that takes too long.

/**
 * Fires after the time, or as soon as one of the signals does. The platform's own `AbortSignal.any` doesn't hold on to a
 * time limit that is given to it: once memory has been cleaned up, that never fires.
 */
export function within(ms: number, ...signals: (AbortSignal | null | undefined)[]): AbortSignal {
  const limit = new AbortController()
  const end = () => limit.abort(new DOMException('It took too long.', 'TimeoutError'))
  setTimeout(end, ms).unref()
  return AbortSignal.any([limit.signal, ...signals.filter(signal => signal != null)])
}
