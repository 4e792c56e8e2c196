// The processes of Linux, read from its folder /proc.

import { closeSync, openSync, readdirSync, readSync } from 'node:fs'
import { uptime } from 'node:os'
import type { RunningProcess } from './records'

/** The unit in which Linux gives the start of a process. */
const TICK_MS = 10

/** Used for every file: some hundred are read each time, and a buffer of this size for each would take longer. */
const buffer = Buffer.alloc(2 ** 16)

export const processNumbers = (): string[] => readdirSync('/proc').filter(name => /^\d+$/.test(name))

/**
 * Reads what Linux tells of a process. The text has a character for each byte. Empty when the process has ended, and "environ" also
 * when it belongs to somebody else. Reading doesn't wait for a disk, and so isn't asynchronous: that would take several times as long.
 */
export function readProc(pid: string, name: 'cmdline' | 'environ' | 'stat'): string {
  let file: number | undefined
  let text = ''
  try {
    file = openSync(`/proc/${pid}/${name}`, 'r')
    for (let length = readSync(file, buffer); length; length = readSync(file, buffer)) {
      text += buffer.toString('latin1', 0, length)
    }
  } catch {
    // The process has ended meanwhile, or is somebody else's.
  } finally {
    if (file !== undefined) closeSync(file)
  }
  return text
}

/**
 * All processes that haven't ended. The program `ps` isn't asked: smaller systems don't have it, and some of its versions say
 * that a process which has only just begun is a million years old.
 */
export function processesOfLinux(): RunningProcess[] {
  const bootedAt = Date.now() - 1000 * uptime()
  return processNumbers().flatMap(pid => {
    const stat = readProc(pid, 'stat')
    // The fields come after the program's name, which stands in brackets and may have brackets in it.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    const [state, parent] = fields
    const hasEnded = !state || 'ZX'.includes(state)
    if (hasEnded) return []
    const commandLine = Buffer.from(readProc(pid, 'cmdline'), 'latin1').toString()
    return {
      pid: Number(pid),
      parent: Number(parent),
      startedAt: bootedAt + TICK_MS * Number(fields[19]),
      command: commandLine.replaceAll('\0', ' ').trim(),
    }
  })
}
