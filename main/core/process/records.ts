// A process of this computer.

export interface RunningProcess {
  pid: number
  /** The id of the process that has started it. */
  parent: number
  /** In milliseconds, as `Date.now()`. It may be off by a second. */
  startedAt: number
  /** The whole command line. */
  command: string
}
