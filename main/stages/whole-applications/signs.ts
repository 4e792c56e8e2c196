// The work on a run tells the service now and then that it goes on, and hears so whether the run is somebody else's by now.
// In tests it does so more often: nobody waits for it.

const { setInterval } = globalThis
const LONGEST_MS = 500

export function signOften(): void {
  const often = (work: () => void, ms = 0) => setInterval(work, Math.min(ms, LONGEST_MS))
  globalThis.setInterval = Object.assign(often, setInterval) as typeof setInterval
}
