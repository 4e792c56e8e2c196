// Ends what an agent has started and left running when its turn is over: servers, watchers, its own helpers. They may
// have detached themselves from it, so they are known by a mark in their environment.

import { readdir, readFile } from 'node:fs/promises'
import { type Family, OS } from '../../core/platform'
import { run } from '../../core/process'
import { listProcesses, stopProcesses } from '../../core/work-guard'

export interface StartedAgent {
  /** "NAME=value", as it stands in the environment of everything that the agent starts. */
  mark: string
  pid: number | null
  startedAt: number
}

/** Times of processes are known to the second. */
const CLOCK_STEP_MS = 1000

const FIND: Record<Family, (agent: StartedAgent) => Promise<number[]>> = {
  async linux({ mark }) {
    const numbers = (await readdir('/proc')).filter(name => /^\d+$/.test(name))
    const marked = await Promise.all(
      numbers.map(async pid =>
        (await readFile(`/proc/${pid}/environ`, 'latin1').catch(() => '')).includes(mark),
      ),
    )
    return numbers.filter((_, at) => marked[at]).map(Number)
  },
  async mac({ mark }) {
    const { stdout } = await run('ps', ['-A', '-E', '-ww', '-o', 'pid=,command='], { timeoutMs: 5000 })
    return stdout.split('\n').flatMap(line => (line.includes(mark) ? Number.parseInt(line, 10) : []))
  },
  // Nobody may read another process's environment, but a process keeps the number of the one that started it.
  async windows({ pid, startedAt }) {
    const running = await listProcesses()
    const isChild = (parent: number, start: number) => parent === pid && start >= startedAt - CLOCK_STEP_MS
    return running.filter(found => isChild(found.parent, found.startedAt)).map(found => found.pid)
  },
}

export async function endLeftovers(agent: StartedAgent): Promise<void> {
  await stopProcesses(await FIND[OS.family](agent).catch(() => []))
}
