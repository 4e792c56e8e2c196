// Ends what a program has started and left running when it is over: servers, watchers, its own helpers. They may have
// detached themselves from it, so they are known by a mark in their environment.

import { randomUUID } from 'node:crypto'
import { type Family, OS } from '../platform'
import { answerOf } from './child'
import { processNumbers, readProc } from './proc'
import { listProcesses, stopProcesses } from './processes'

interface StartedProgram {
  /** The name of a variable that everything has in its environment which the program starts. */
  mark: string
  pid: number | null
  startedAt: number
}

/**
 * The beginning of every such name that this process gives. So whoever comes after a crash finds all that was left, also
 * what had only just been started.
 */
export const OWN_MARKS = `PLOVIN_RUN_${randomUUID().slice(0, 8)}_`

/** Times of processes are known to the second. */
const CLOCK_STEP_MS = 1000

/** While they are being ended, they may start others. */
const ROUNDS = 3

const FIND: Record<Family, (program: StartedProgram) => Promise<number[]>> = {
  async linux({ mark }) {
    return processNumbers()
      .filter(pid => readProc(pid, 'environ').includes(mark))
      .map(Number)
  },
  async mac({ mark }) {
    const running = await answerOf('ps', ['-A', '-E', '-ww', '-o', 'pid=,command='], { timeoutMs: 5000 })
    return running.split('\n').flatMap(line => (line.includes(mark) ? Number.parseInt(line, 10) : []))
  },
  // Nobody may read another process's environment, but a process keeps the number of the one that started it.
  async windows({ pid, startedAt }) {
    const running = await listProcesses()
    const isChild = (parent: number, start: number) => parent === pid && start >= startedAt - CLOCK_STEP_MS
    return running.filter(found => isChild(found.parent, found.startedAt)).map(found => found.pid)
  },
}

export async function endLeftovers(program: StartedProgram): Promise<void> {
  for (let round = 0; round < ROUNDS; round++) {
    const found = await FIND[OS.family](program).catch(() => [])
    if (!found.length) return
    await stopProcesses(found)
  }
}
