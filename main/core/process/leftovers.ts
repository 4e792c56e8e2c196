// Ends what a program has started and left running when it is over: servers, watchers, its own helpers. They may have
// detached themselves from it, so they are known by a mark in their environment.

import { randomUUID } from 'node:crypto'
import { type Family, OS } from '../platform'
import { answerOf } from './child'
import { processNumbers, readProc } from './proc'
import { listProcesses, stopProcesses } from './processes'

interface StartedProgram {
  /** The name of a variable. All that the program starts has it in its environment. */
  mark: string
  pid: number | null
  startedAt: number
}

/**
 * The beginning of all marks that this process gives. After a crash, the next start finds everything by it that was left
 * running, also what had only just been started.
 */
export const OWN_MARKS = `PLOVIN_RUN_${randomUUID().slice(0, 8)}_`

/** The system tells to the second when a process has started. */
const CLOCK_STEP_MS = 1000

/** How often to look for them: while they are being ended, they may start others. */
const ROUNDS = 3

const FIND_LEFTOVERS: Record<Family, (program: StartedProgram) => Promise<number[]>> = {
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
    const children = running.filter(
      process => process.parent === pid && process.startedAt >= startedAt - CLOCK_STEP_MS,
    )
    return children.map(child => child.pid)
  },
}

export async function endLeftovers(program: StartedProgram): Promise<void> {
  for (let round = 0; round < ROUNDS; round++) {
    const leftovers = await FIND_LEFTOVERS[OS.family](program).catch(() => [])
    if (!leftovers.length) return
    await stopProcesses(leftovers)
  }
}
