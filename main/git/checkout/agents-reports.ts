// Keeps which files an agent says that it writes, while it works. When the application is killed, the next start knows by that what
// the user has written meanwhile.

import { appendFileSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { gitDirOf } from './open'
import { lookerAtUnnamed, type Suspect } from './unnamed-files'

/** One path to a line, as JSON. It is there as soon as an agent tells of anything that it does: not all agents do. */
const reportFile = (gitDir: string) => join(gitDir, 'plovin', 'reported')

/** Null: the agent does something else. */
export function keepReport(checkout: string, path: string | null): void {
  const gitDir = gitDirOf(checkout)
  try {
    if (gitDir) appendFileSync(reportFile(gitDir), path === null ? '' : `${JSON.stringify(path)}\n`)
  } catch {
    // A full disk is told by whoever has to write there.
  }
}

export const forgetReports = (gitDir: string): void => rmSync(reportFile(gitDir), { force: true })

/** Tells, after a kill, who may have written a file while the agent worked. */
export function suspectsByReports(checkout: string, gitDir: string): (path: string) => Suspect {
  let lines: string[]
  try {
    lines = readFileSync(reportFile(gitDir), 'utf8').split('\n')
  } catch {
    return () => 'agent'
  }
  const reported = new Set(lines)
  const lookAt = lookerAtUnnamed(checkout)
  return path => (reported.has(JSON.stringify(path)) ? 'agent' : lookAt(path))
}
