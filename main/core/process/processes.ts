// Processes of this machine: which run, who started them, and ending them together with all they started.

import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { OS } from '../platform'
import { answerOf } from './child'
import { processesOfLinux } from './proc'
import type { RunningProcess } from './records'

/** Processes have so long to end by themselves, before they are killed. */
const KILL_GRACE_MS = 1500
const POLL_MS = 100

const WINDOWS_LIST = `$now = Get-Date; Get-CimInstance Win32_Process | ForEach-Object { '{0} {1} {2} {3}' -f \
$_.ProcessId, $_.ParentProcessId, [math]::Floor(($now - $_.CreationDate).TotalSeconds), $_.CommandLine }`

/** Empty when the system doesn't tell. */
export async function listProcesses(): Promise<RunningProcess[]> {
  if (OS.family === 'linux') return processesOfLinux()
  const env = { ...process.env, LC_ALL: 'C', LANG: 'C' }
  const options = { env, timeoutMs: 5000, windowsHide: true }
  const list =
    OS.family === 'windows'
      ? await answerOf('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_LIST], options)
      : await answerOf('ps', ['-A', '-ww', '-o', 'pid=,ppid=,etime=,command='], options)
  return parseProcesses(list, Date.now())
}

/**
 * Reads a list with one process a line: its number, its parent's number, for how long it has run, and its command line, which
 * Windows shows only for the user's own processes. Left out are those that have ended ("<defunct>").
 */
export function parseProcesses(list: string, listedAt: number): RunningProcess[] {
  const lines = list.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)[ \t]+([\d:-]+)(?!.*<defunct>$)[ \t]*(.*)$/gm)
  return [...lines].map(([, pid, parent, elapsed = '', command = '']) => ({
    pid: Number(pid),
    parent: Number(parent),
    startedAt: listedAt - 1000 * secondsIn(elapsed),
    command,
  }))
}

/** `elapsed` is "[[days-]hours:]minutes:seconds", or seconds alone. */
function secondsIn(elapsed: string): number {
  const [seconds = 0, minutes = 0, hours = 0, days = 0] = elapsed.split(/[:-]/).reverse().map(Number)
  return seconds + 60 * (minutes + 60 * (hours + 24 * days))
}

/** The processes with all that they started, children before their parents, never this process. */
export function processTree(pids: number[], running: RunningProcess[]): number[] {
  const startTimes = new Map(running.map(({ pid, startedAt }) => [pid, startedAt]))
  const tree = new Set<number>()
  const visited = new Set([process.pid])
  const add = (pid: number) => {
    if (visited.has(pid)) return
    visited.add(pid)
    for (const child of running) {
      // Windows keeps the number of a parent that has gone, and may have given it to a later process.
      if (child.parent === pid && child.startedAt >= startTimes.get(pid)!) add(child.pid)
    }
    tree.add(pid)
  }
  pids.forEach(add)
  return [...tree]
}

/** Ends the processes with all that they have started. */
export async function stopProcesses(pids: number[]): Promise<void> {
  if (!pids.length) return
  const tree = processTree(pids, await listProcesses())
  for (const pid of tree) signal(pid, 'SIGTERM')
  for (let waitedMs = 0; waitedMs < KILL_GRACE_MS && tree.some(isAlive); waitedMs += POLL_MS) {
    await sleep(POLL_MS)
  }
  for (const pid of tree.filter(isAlive)) signal(pid, 'SIGKILL')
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
