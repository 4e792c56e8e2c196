/** Whoever asks while the work runs gets what comes of that. */
export function onceAtATime<Given extends unknown[], T>(work: (...given: Given) => Promise<T>) {
  let running: Promise<T> | null = null
  return (...given: Given): Promise<T> => {
    running ??= work(...given).finally(() => {
      running = null
    })
    return running
  }
}
