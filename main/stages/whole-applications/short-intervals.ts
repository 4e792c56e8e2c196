// Makes the application tell the service more often that it works on a run. The answer tells it whether somebody else has taken the run
// over, and tests don't want to wait for that.

const { setInterval } = globalThis
/** In milliseconds. Whatever the application repeats at longer intervals, it then repeats at this one. */
const LONGEST_MS = 500

export function shortenIntervals(): void {
  const setShortInterval = (work: () => void, ms = 0) => setInterval(work, Math.min(ms, LONGEST_MS))
  globalThis.setInterval = Object.assign(setShortInterval, setInterval) as typeof setInterval
}
