// Checks of the machines that a panel shows. They may take long to answer, so the panel gets after a moment what is known by
// then, and asks again for the others.

/** How long a panel waits for an answer. */
const GLANCE_MS = 700

/** When the last check has ended within this time, the panel has only come back to see the others' results. */
const JUST_NOW_MS = 1000

export type Machine<Check> = readonly [id: string, check: () => Promise<Check>]

/** Makes the checks, and remembers the last result for each machine. `Check` is the type of a result. */
export class Checks<Check> {
  readonly #lastChecks = new Map<string, Check>()
  readonly #running = new Map<string, Promise<Check>>()
  #endedAt = Number.NEGATIVE_INFINITY

  last = (id: string): Check | undefined => this.#lastChecks.get(id)
  isRunning = (id: string): boolean => this.#running.has(id)

  /** Takes the result of a check that was made elsewhere. One that still runs doesn't count any more. */
  set(id: string, check: Check): void {
    this.#running.delete(id)
    this.#lastChecks.set(id, check)
    this.#endedAt = performance.now()
  }

  forget(id: string): void {
    this.#running.delete(id)
    this.#lastChecks.delete(id)
  }

  /** Checks all machines at the same time, and waits for them. A check that runs already is waited for, and not made twice. */
  async renew(machines: readonly Machine<Check>[]): Promise<void> {
    await Promise.all(machines.map(([id, check]) => this.#renew(id, check)))
  }

  /**
   * Begins to check the machines, and waits for a moment at most. When all have been checked before, it doesn't wait at all:
   * their last results are shown meanwhile. While a check still runs, the other machines aren't checked again.
   */
  async look(machines: readonly Machine<Check>[]): Promise<void> {
    const isIdle = this.#running.size === 0
    // Then the panel only comes back for the results that it hasn't got, and machines that have one are left alone.
    const isSameRound = !isIdle || performance.now() - this.#endedAt < JUST_NOW_MS
    const toCheck = machines.filter(
      ([id]) => !isSameRound || this.#running.has(id) || !this.#lastChecks.has(id),
    )

    const glanceMs = isIdle && machines.every(([id]) => this.#lastChecks.has(id)) ? 0 : GLANCE_MS
    let timer: ReturnType<typeof setTimeout> | undefined
    const moment = new Promise(resolve => {
      timer = setTimeout(resolve, glanceMs)
    })
    await Promise.race([this.renew(toCheck), moment]).finally(() => clearTimeout(timer))
  }

  async #renew(id: string, work: () => Promise<Check>): Promise<void> {
    const running = this.#running.get(id) ?? work()
    this.#running.set(id, running)
    try {
      const check = await running
      // `set` or `forget` may have been called meanwhile.
      if (this.#running.get(id) === running) this.set(id, check)
    } finally {
      if (this.#running.get(id) === running) this.#running.delete(id)
    }
  }
}
