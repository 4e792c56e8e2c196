// Keeps what an agent says that it does, while it works: the files that it writes, and its commands. When the application is
// killed, the next start knows by that what the user has written meanwhile.

import { appendFileSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { gitDirOf } from './open'
import { isNamedIn, type Suspects, suspectFinder } from './unnamed-files'

/** It is there while an agent is at work that tells what it does: not all agents do. */
const reportFile = (gitDir: string) => join(gitDir, 'plovin', 'reported')

function addToReports(checkout: string, text: string): void {
  const gitDir = gitDirOf(checkout)
  try {
    if (gitDir) appendFileSync(reportFile(gitDir), text)
  } catch {
    // A full disk is told by whoever has to write there.
  }
}

/**
 * To be called when such an agent begins. It may think for minutes before it does anything, and what the user saves meanwhile is
 * theirs.
 */
export const beginReports = (checkout: string): void => addToReports(checkout, '')

/** `report`: a path or a command. */
export const keepReport = (checkout: string, report: string): void => addToReports(checkout, `${report}\n`)

export const forgetReports = (gitDir: string): void => rmSync(reportFile(gitDir), { force: true })

/** Tells, after a kill, who may have written a file while the agent worked. */
export const suspectsByReports =
  (checkout: string, gitDir: string): Suspects =>
  changed => {
    let reports: string[]
    try {
      reports = readFileSync(reportFile(gitDir), 'utf8').split('\n')
    } catch {
      return () => 'agent'
    }
    const suspectOf = suspectFinder(checkout, changed)
    return path =>
      suspectOf(
        path,
        reports.some(report => isNamedIn(report, path)),
      )
  }
