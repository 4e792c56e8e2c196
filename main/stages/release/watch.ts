// Looks at the clock for what waits for its time, from the application's start on. A timer for the time itself would stand still while
// the computer sleeps, and go off late.

const LOOK_MS = 30_000

/** `look` does what is due, and answers whether anything is left to wait for. `what` is for the log when it fails. */
export function watcher(what: string, look: (now: number) => Promise<boolean>) {
  let timer: NodeJS.Timeout | null = null
  let isLooking = false
  let hasNew = false

  async function lookNow(now = Date.now()): Promise<void> {
    if (isLooking) return
    isLooking = true
    hasNew = false
    try {
      const isLeft = await look(now)
      // Something may have been added that this look hasn't seen.
      if (isLeft || hasNew || !timer) return
      clearInterval(timer)
      timer = null
    } catch (error) {
      console.error(`[plovin] ${what}:`, error)
    } finally {
      isLooking = false
    }
  }

  return {
    lookNow,
    /** Whenever there is something new to wait for. */
    watch(): void {
      hasNew = true
      timer ??= setInterval(() => void lookNow(), LOOK_MS).unref()
    },
  }
}
