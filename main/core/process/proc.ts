// What Linux tells of its processes by itself.

import { closeSync, openSync, readdirSync, readSync } from 'node:fs'
import { uptime } from 'node:os'
import type { RunningProcess } from './records'

const TICK_MS = 10

/** One for all: reading a whole file makes a new one of this size each time, and there are some hundred to read. */
const piece = Buffer.alloc(2 ** 16)

export const processNumbers = (): string[] => readdirSync('/proc').filter(name => /^\d+$/.test(name))

/**
 * A character for each byte. No disk is asked: to wait for each of some hundred answers would take several times as long.
 */
export function readProc(pid: string, name: 'cmdline' | 'environ' | 'stat'): string {
  let file: number | undefined
  let text = ''
  try {
    file = openSync(`/proc/${pid}/${name}`, 'r')
    for (let length = readSync(file, piece); length; length = readSync(file, piece)) {
      text += piece.toString('latin1', 0, length)
    }
  } catch {
    // The process has ended meanwhile, or is somebody else's.
  } finally {
    if (file !== undefined) closeSync(file)
  }
  return text
}

/**
 * Nobody asks `ps`: smaller systems don't have it, and some of its versions make a process that has only just begun a
 * million years old.
 */
export function processesOfLinux(): RunningProcess[] {
  const bootedAt = Date.now() - 1000 * uptime()
  return processNumbers().flatMap(pid => {
    const stat = readProc(pid, 'stat')
    // The program's name comes before, in brackets, and can have any in it.
    const [state, parent, ...rest] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    if (!state || 'ZX'.includes(state)) return []
    return {
      pid: Number(pid),
      parent: Number(parent),
      startedAt: bootedAt + TICK_MS * Number(rest[17]),
      command: Buffer.from(readProc(pid, 'cmdline'), 'latin1').toString().replaceAll('\0', ' ').trim(),
    }
  })
}
