// How long tests wait: so long that only a broken program lets them wait in vain, also on a slow machine that is busy.

/** For what happens by itself. */
export const PATIENCE_MS = 300_000

/** For a whole test, or what prepares one. */
export const TEST_MS = 900_000
