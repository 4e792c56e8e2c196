// Whether a desktop application runs.

import type { Machine } from '../platform'
import { listProcesses, run } from '../process'
import type { AppFolders } from './locations'
import { runningQuery } from './queries'

const QUERY_MS = 5000

/** A question that isn't answered counts as no. */
export async function isRunning(name: string, machine: Machine, folders: AppFolders): Promise<boolean> {
  const { file, args, running, command } = runningQuery(name, machine, folders)
  const result = await run(file, args, { timeoutMs: QUERY_MS, windowsHide: true })
  // Smaller systems don't have the program that is asked.
  if (!result.spawnError || !command) return running(result)
  const processes = await listProcesses()
  return processes.some(process => command.test(process.command))
}
