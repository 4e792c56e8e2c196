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
  /** How the names of the variables begin by which its programs are known: see `OWN_MARKS`. */
  marks?: string
  /** The user has confirmed to quit. */
  quit: boolean
  runs: RunInFlight[]
  children: LiveChild[]
  pending: InterruptedRun[]
}

export const ledgerFile = (folder: string, pid: number): string => join(folder, `${PREFIX}${pid}.json`)

/** Every ledger of the folder, however damaged: null where there is nothing to go by. */
export function readLedgers(folder: string): { file: string; left: InFlightLedger | null }[] {
  const names = existsSync(folder) ? readdirSync(folder) : []
  return names
    .filter(name => name.startsWith(PREFIX) && name.endsWith('.json'))
    .map(name => join(folder, name))
    .map(file => ({ file, left: readLedger(file) }))
}

function readLedger(file: string): InFlightLedger | null {
  try {
    const { pid, startedAt, marks, quit, runs, children, pending } = JSON.parse(readFileSync(file, 'utf8'))
    return {
      pid: Number(pid),
      startedAt: String(startedAt),
      marks: String(marks || ''),
      quit: quit === true,
      runs: records<RunInFlight>(runs, 'projectId'),
      children: records<LiveChild>(children, 'pid'),
      pending: records<InterruptedRun>(pending, 'projectId'),
    }
  } catch {
    return null
  }
}

const records = <T>(list: unknown, key: string): T[] =>
  Array.isArray(list) ? list.filter(item => item?.[key]) : []
