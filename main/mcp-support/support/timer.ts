// A timer for times that come from a server, which can be negative or very long.

/** The longest time that `setTimeout` can wait for. With a longer one, it wouldn't wait at all. */
const LONGEST_MS = 2 ** 31 - 1

export const callAfter = (ms: number, run: () => void): NodeJS.Timeout =>
  setTimeout(run, Math.min(Math.max(ms, 0), LONGEST_MS))
