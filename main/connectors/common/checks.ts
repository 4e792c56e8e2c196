// Machines may take long to answer. Whoever looks at them gets what is known after a moment, and looks again for the
// rest.

const GLANCE_MS = 700

/** As long as the one who looks may need to come back for the rest. */
const JUST_NOW_MS = 1000

export type Machine<Check> = readonly [id: string, check: () => Promise<Check>]

export class Checks<Check> {
  readonly #known = new Map<string, Check>()
  readonly #running = new Map<string, Promise<Check>>()
  #endedAt = Number.NEGATIVE_INFINITY

  last = (id: string): Check | undefined => this.#known.get(id)
  isRunning = (id: string): boolean => this.#running.has(id)

  /** From a check that has been made elsewhere: one that still runs is of no more interest. */
  set(id: string, check: Check): void {
    this.#running.delete(id)
    this.#known.set(id, check)
    this.#endedAt = performance.now()
  }

  forget(id: string): void {
    this.#running.delete(id)
    this.#known.delete(id)
  }

  /** All at once. Joins a check that runs already. */
  renew = async (machines: readonly Machine<Check>[]): Promise<void> =>
    void (await Promise.all(machines.map(([id, check]) => this.#renew(id, check))))

  /**
   * Waits for a moment at most, and not at all at first where all have been checked before: how they stood then is shown
   * meanwhile. While one is still awaited, the others aren't asked again and again.
   */
  async look(machines: readonly Machine<Check>[]): Promise<void> {
    const isFirst = this.#running.size === 0
    const goesOn = !isFirst || performance.now() - this.#endedAt < JUST_NOW_MS
    const asked = machines.filter(([id]) => !goesOn || this.#running.has(id) || !this.#known.has(id))
    const glanceMs = isFirst && machines.every(([id]) => this.#known.has(id)) ? 0 : GLANCE_MS
    let timer: ReturnType<typeof setTimeout> | undefined
    const moment = new Promise(resolve => {
      timer = setTimeout(resolve, glanceMs)
    })
    await Promise.race([this.renew(asked), moment]).finally(() => clearTimeout(timer))
  }

  async #renew(id: string, work: () => Promise<Check>): Promise<void> {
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
