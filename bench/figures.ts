// What the measurements share: how long something takes, and whether that is soon enough.

// Some measurements silence the application, which prints with the same function.
const { log } = console

/** How long the work takes, in milliseconds. */
export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The value below which this share of them lies: `quantile(times, 0.95)`. NaN when there are none. */
export const quantile = (values: readonly number[], share: number): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length * share)] ?? Number.NaN

export const median = (values: readonly number[]): number => quantile(values, 0.5)

interface Figure {
  value: number
  /** The value as people read it: "12 ms". */
  shown: string
  /** The most that the value may be. */
  goal: number
  /** What else the line should say, before the goal. */
  note?: string
}

/**
 * Prints a line such as "ok   the first client: 12 ms (goal 100)". With "SLOW" in place of "ok", the measurement also ends
 * with an exit code that says so.
 */
export function reportFigure(what: string, { value, shown, goal, note = '' }: Figure): void {
  const isGood = value <= goal
  log(`${isGood ? 'ok  ' : 'SLOW'} ${what}: ${shown} (${note}goal ${goal})`)
  if (!isGood) process.exitCode = 1
}
