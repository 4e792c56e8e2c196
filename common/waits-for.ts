// What the work of an AI teammate waits for: its card leads there, and some of it ends by itself.

export const WAITS_FOR = [
  /** A look at the stage: to start or review it, or to answer. */
  'stage',
  /** To be given to the teammate again. */
  'assignment',
  /** Tools that aren't connected: the work begins as soon as they are. */
  'connections',
  /** A tool that doesn't work. */
  'repair',
  /** Somebody has said it in their own words, the teammate or a person: nothing else takes its place. */
  'person',
] as const

export type WaitsFor = (typeof WAITS_FOR)[number]
