// Waiting, for times that a server has named.

/** Timers that are to wait for longer fire at once. */
const LONGEST_MS = 2 ** 31 - 1

export const callAfter = (ms: number, run: () => void): NodeJS.Timeout =>
  setTimeout(run, Math.min(Math.max(ms, 0), LONGEST_MS))
