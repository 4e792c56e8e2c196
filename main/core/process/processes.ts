// Processes of this machine: which run, who started them, and ending them together with all they started.

import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { OS } from '../platform'
import { answerOf } from './child'
import { processesOfLinux } from './proc'
import type { RunningProcess } from './records'

const KILL_GRACE_MS = 1500
const POLL_MS = 100

const WINDOWS_LIST = `$now = Get-Date; Get-CimInstance Win32_Process | ForEach-Object { '{0} {1} {2} {3}' -f \
$_.ProcessId, $_.ParentProcessId, [math]::Floor(($now - $_.CreationDate).TotalSeconds), $_.CommandLine }`

/** Empty when the system doesn't tell. */
export async function listProcesses(): Promise<RunningProcess[]> {
  if (OS.family === 'linux') return processesOfLinux()
  const [file, args] =
    OS.family === 'windows'
      ? ['powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_LIST]]
      : ['ps', ['-A', '-ww', '-o', 'pid=,ppid=,etime=,command=']]
  const env = { ...process.env, LC_ALL: 'C', LANG: 'C' }
  return parseProcesses(await answerOf(file, args, { env, timeoutMs: 5000, windowsHide: true }), Date.now())
}

/**
 * Each line: its number, its parent's, for how long it has run ([[days-]hours:]minutes:seconds), its command line, which
 * Windows shows only of the user's own. Those that have ended, and that nobody has asked for yet, count no more.
 */
export function parseProcesses(list: string, now: number): RunningProcess[] {
  return [...list.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)[ \t]+([\d:-]+)(?!.*<defunct>$)[ \t]*(.*)$/gm)].map(
    ([, pid, parent, elapsed = '', command = '']) => ({
      pid: Number(pid),
      parent: Number(parent),
      startedAt: now - 1000 * seconds(elapsed),
      command,
    }),
  )
}

const seconds = (elapsed: string): number =>
  elapsed
    .split(/[:-]/)
    .reverse()
    .reduce((sum, part, unit) => sum + Number(part) * [1, 60, 3600, 86_400][unit]!, 0)

/** The processes with all that they started, children before their parents, never this process. */
export function processTree(pids: number[], running: RunningProcess[]): number[] {
  const startedAt = new Map(running.map(({ pid, startedAt }) => [pid, startedAt]))
  const tree = new Set<number>()
  const seen = new Set([process.pid])
  const add = (pid: number) => {
    if (seen.has(pid)) return
    seen.add(pid)
    for (const child of running) {
      // Windows keeps the number of a parent that has gone, and may have given it to a later process.
      if (child.parent === pid && child.startedAt >= startedAt.get(pid)!) add(child.pid)
    }
    tree.add(pid)
  }
  pids.forEach(add)
  return [...tree]
}

export async function stopProcesses(pids: number[]): Promise<void> {
  if (!pids.length) return
  const all = processTree(pids, await listProcesses())
  for (const pid of all) signal(pid, 'SIGTERM')
  for (let waited = 0; waited < KILL_GRACE_MS && all.some(isAlive); waited += POLL_MS) await sleep(POLL_MS)
  for (const pid of all.filter(isAlive)) signal(pid, 'SIGKILL')
}

export const isAlive = (pid: number): boolean => signal(pid, 0) && !hasEnded(pid)

/** A process that has ended keeps its number until its parent has asked for it, which some never do. */
function hasEnded(pid: number): boolean {
  if (OS.family !== 'linux') return false
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'latin1')
    return /^\) [ZX]/.test(stat.slice(stat.lastIndexOf(')')))
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH'
  }
}

/** False when there is no such process. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
