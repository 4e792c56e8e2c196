// How long tests wait: so long that only a broken program lets them wait in vain, also on a slow machine that is busy.

/** For what happens by itself. */
export const PATIENCE_MS = 300_000

/** For a whole test, or what prepares one. */
export const TEST_MS = 900_000

/** In a journey, for an agent, a check or a deployment, while nobody is asked for anything. */
export const WORK_MS = 600_000

/** For a journey that goes in circles: each of its steps has its own limit. */
export const JOURNEY_MS = 3_600_000
