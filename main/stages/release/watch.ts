// Looks every half minute whether something that waits for its time is due. A single timer would stand still while the computer sleeps,
// and go off late.

const LOOK_MS = 30_000

/** `look` does what is due, and answers whether anything is left to wait for. When it fails, the log names the `task`. */
export function watcher(task: string, look: (now: number) => Promise<boolean>) {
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
      console.error(`[plovin] ${task}:`, error)
    } finally {
      isLooking = false
    }
  }

  return {
    lookNow,
    /** To be called whenever there is something new to wait for. */
    watch(): void {
      hasNew = true
      timer ??= setInterval(() => void lookNow(), LOOK_MS).unref()
    },
  }
}
