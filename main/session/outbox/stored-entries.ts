// The entries of one outbox, in memory and in its file. Lines are only added to the file, whatever happens to an entry, so
// that a crash can't cost more than the last line. Only after a full disk is it written anew.

import { appendFileSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { flushSoon, replaceFile } from '../../../common/node/replace-file'
import type { RunLogChunk } from '../records'

/** One request that must arrive. */
export interface Fact {
  method: 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  path: string
  body?: unknown
}

/** A request, or lines for the log of a run. */
export interface Entry {
  /** Sent with it, so that a copy of the entry does nothing more. */
  key: string
  workspaceId: string | null
  /** The claim on a run in whose name it is sent. Null: it belongs to no work on a run. */
  drive: string | null
  fact?: Fact
  log?: { run: string; chunks: RunLogChunk[] }
}

/** So many of the oldest entries have arrived. */
interface Told {
  told: number
}

/** From here on, the oldest entry counts as two. */
const HALVED = { halved: true }

type Line = Entry | Told | typeof HALVED

interface StoredEntries {
  /** The oldest first. */
  all(): readonly Entry[]
  add(entry: Entry): void
  /** Forgets so many of the oldest entries, which have arrived. */
  removeOldest(count: number): void
  /** Makes two entries of the oldest one, whose lines are too many for one request. */
  halveOldest(): void
}

export function storedEntries(file: string): StoredEntries {
  let entries = readEntries(file)
  /** False: a full disk has kept lines out of the file, so that no line can speak of "the oldest" ones in it. */
  let isFileWhole = true

  function noteChange(line: Told | typeof HALVED): void {
    isFileWhole = isFileWhole ? appendLine(file, line) : writeAnew(file, entries)
  }

  return {
    all: () => entries,
    add(entry) {
      entries.push(entry)
      const isWritten = appendLine(file, entry)
      isFileWhole = isWritten && isFileWhole
    },
    removeOldest(count) {
      entries = entries.slice(count)
      if (entries.length) {
        noteChange({ told: count })
      } else {
        removeFile(file)
        isFileWhole = true
      }
    },
    halveOldest() {
      halveFirst(entries)
      noteChange(HALVED)
    },
  }
}

/** What a process has written there, be it this one or one that has ended. Empty when there is no file. */
export function readEntries(file: string): Entry[] {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return []
  }
  const entries: Entry[] = []
  for (const json of text.split('\n')) {
    try {
      const line: Line = JSON.parse(json)
      if ('told' in line) entries.splice(0, line.told)
      else if ('halved' in line) halveFirst(entries)
      else entries.push(line)
    } catch {
      // An empty line, or one that a crash has cut off: passed over.
    }
  }
  return entries
}

function halveFirst(entries: Entry[]): void {
  const [entry] = entries
  if (!entry?.log) return
  const { run, chunks } = entry.log
  const middle = Math.ceil(chunks.length / 2)
  const firstHalf = { ...entry, key: `${entry.key}/0`, log: { run, chunks: chunks.slice(0, middle) } }
  const secondHalf = { ...entry, key: `${entry.key}/1`, log: { run, chunks: chunks.slice(middle) } }
  entries.splice(0, 1, firstHalf, secondHalf)
}

/** The line break comes first: so a line that a crash has cut off ends where the next one begins. */
const textOf = (line: Line) => `\n${JSON.stringify(line)}`

function appendLine(file: string, line: Line): boolean {
  return isWritten(() => {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    appendFileSync(file, textOf(line), { mode: 0o600 })
    flushSoon(file)
  })
}

const writeAnew = (file: string, entries: readonly Entry[]): boolean =>
  isWritten(() => replaceFile(file, entries.map(textOf).join(''), { mode: 0o600 }))

/** False when the disk is full, for example. */
function isWritten(write: () => void): boolean {
  try {
    write()
    return true
  } catch (error) {
    console.error('[plovin] What the service must hear can’t be kept:', error)
    return false
  }
}

function removeFile(file: string): void {
  try {
    rmSync(file, { force: true })
    flushSoon(file)
  } catch (error) {
    console.error('[plovin] What the service has heard can’t be crossed out:', error)
  }
}
