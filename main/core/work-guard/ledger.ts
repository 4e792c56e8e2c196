// The note that this process keeps on disk about its runs and child processes, for whoever starts after a crash.
// Each process has a file of its own: "in-flight-<pid>.json" in the user-data folder.

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { LiveChild } from '../process'

const PREFIX = 'in-flight-'

export interface RunInFlight {
  /** Null: work that was about to begin a run, and may have. */
  runId: string | null
  projectId: string
  stage: number
  /** When it was first seen in flight. */
  since: string
  workspaceId?: string
}

/** A run that an earlier process left behind. */
export interface InterruptedRun extends RunInFlight {
  cause: 'quit' | 'crash'
  foundAt: string
}

export interface InFlightLedger {
  pid: number
  startedAt: string
  /**
   * Each program that it starts has an environment variable whose name begins so. By that, those that a crash has left
   * running are found.
   */
  marks?: string
  /** The user has confirmed to quit. */
  quit: boolean
  /** The runs that this process works on. */
  runs: RunInFlight[]
  children: LiveChild[]
  /** Runs of earlier processes that the service hasn't been told to close yet. */
  pending: InterruptedRun[]
}

export const ledgerFile = (folder: string, pid: number): string => join(folder, `${PREFIX}${pid}.json`)

/** All ledgers of the folder, with null for one that is too damaged to be read. */
export function readLedgers(folder: string): { file: string; ledger: InFlightLedger | null }[] {
  const names = existsSync(folder) ? readdirSync(folder) : []
  return names
    .filter(name => name.startsWith(PREFIX) && name.endsWith('.json'))
    .map(name => join(folder, name))
    .map(file => ({ file, ledger: readLedger(file) }))
}

function readLedger(file: string): InFlightLedger | null {
  try {
    const { pid, startedAt, marks, quit, runs, children, pending } = JSON.parse(readFileSync(file, 'utf8'))
    return {
      pid: Number(pid),
      startedAt: String(startedAt),
      marks: String(marks || ''),
      quit: quit === true,
      runs: recordsWith<RunInFlight>('projectId', runs),
      children: recordsWith<LiveChild>('pid', children),
      pending: recordsWith<InterruptedRun>('projectId', pending),
    }
  } catch {
    return null
  }
}

/** The records of a list that have a value under the key; the others are damaged. */
const recordsWith = <T>(key: string, list: unknown): T[] =>
  Array.isArray(list) ? list.filter(item => item?.[key]) : []
