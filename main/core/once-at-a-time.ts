/** Keeps work from running twice at the same time: whoever asks for it while it runs gets the result of that run, also with other arguments. */
export function onceAtATime<Args extends unknown[], T>(work: (...args: Args) => Promise<T>) {
  let running: Promise<T> | null = null
  return (...args: Args): Promise<T> => {
    running ??= work(...args).finally(() => {
      running = null
    })
    return running
  }
}
