// A process of this computer.

export interface RunningProcess {
  pid: number
  parent: number
  startedAt: number
  /** The whole command line. */
  command: string
}
