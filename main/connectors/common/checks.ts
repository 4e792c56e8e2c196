// Machines may take long to answer. Whoever looks at them gets what is known after a moment, and looks again for the
// rest.

const GLANCE_MS = 1500

/** As long as the one who looks may need to come back for it. */
export const JUST_NOW_MS = 1000

export class Checks<Check> {
  readonly #known = new Map<string, { check: Check; at: number }>()
  readonly #running = new Map<string, Promise<Check>>()

  last = (id: string): Check | undefined => this.#known.get(id)?.check

  isRunning = (id: string): boolean => this.#running.has(id)

  /** From a check that has been made elsewhere: one that still runs is of no more interest. */
  set(id: string, check: Check): void {
    this.#running.delete(id)
    this.#known.set(id, { check, at: performance.now() })
  }

  forget(id: string): void {
    this.#running.delete(id)
    this.#known.delete(id)
  }

  /** Joins a check that runs already, and is content with one that isn't older than `age`. */
  async renew(id: string, work: () => Promise<Check>, age = 0): Promise<void> {
    const known = this.#known.get(id)
    if (known && performance.now() - known.at < age) return
    const running = this.#running.get(id) ?? work()
    this.#running.set(id, running)
    try {
      const check = await running
      if (this.#running.get(id) === running) this.set(id, check)
    } finally {
      if (this.#running.get(id) === running) this.#running.delete(id)
    }
  }
}

/** Waits for a moment at most. */
export async function glance(work: Promise<unknown>): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const moment = new Promise(resolve => {
    timer = setTimeout(resolve, GLANCE_MS)
  })
  await Promise.race([work, moment]).finally(() => clearTimeout(timer))
}
