// The commands that tell whether a desktop application runs and which version it is. The caller runs them.

import { win32 } from 'node:path'
import { literally } from '../../../common/texts'
import type { Machine } from '../platform'
import { type AppFolders, windowsDirs } from './locations'

interface Query {
  file: string
  args: string[]
}

interface RunningQuery extends Query {
  /** Whether the application runs, by the command's result. */
  running(result: { code: number | null; stdout: string }): boolean
  /** Matches the command line of the running application, where the system lists one. */
  command?: RegExp
}

/**
 * Asks whether an application runs, by the name of its process. Where applications are looked for in a folder of their own
 * alone, only the processes that were started from there count.
 */
export function runningQuery(name: string, machine: Machine, folders: AppFolders): RunningQuery {
  if (machine.family !== 'windows') return queryOfUnix(name, machine, folders)
  return folders.systemApps ? queryByName(name, machine) : queryByFolder(name, machine, folders.appsDir)
}

function queryOfUnix(name: string, machine: Machine, { appsDir, systemApps }: AppFolders): RunningQuery {
  const bundle = machine.family === 'mac' ? '\\.app/Contents/MacOS' : ''
  const inFolder = `${literally(appsDir)}/[^[:blank:]]+${bundle}/${literally(name)}([[:blank:]]|$)`
  const anywhere = `^(?:\\S*/)?${literally(name)}(?:\\s|$)`
  return {
    file: '/usr/bin/pgrep',
    args: systemApps ? ['-x', name] : ['-f', inFolder],
    running: ({ code }) => code === 0,
    command: new RegExp(systemApps ? anywhere : inFolder.replaceAll('[:blank:]', '\\s')),
  }
}

/** On Windows. */
function queryByName(name: string, machine: Machine): RunningQuery {
  const quoted = `"${name.toLowerCase()}"`
  return {
    file: win32.join(windowsDirs(machine).system32, 'tasklist.exe'),
    args: ['/FI', `IMAGENAME eq ${name}`, '/FO', 'CSV', '/NH'],
    running: ({ code, stdout }) =>
      code === 0 && stdout.split('\n').some(line => line.trim().toLowerCase().startsWith(quoted)),
  }
}

/** On Windows, where only PowerShell tells from which folder a process was started. */
function queryByFolder(name: string, machine: Machine, appsDir: string): RunningQuery {
  const process = quote(name.replace(/\.exe$/i, ''))
  const inFolder = `$_.Path.StartsWith(${quote(`${appsDir}\\`)}, [StringComparison]::OrdinalIgnoreCase)`
  const script = `@(Get-Process -ErrorAction SilentlyContinue | Where-Object { $_.ProcessName -eq ${process} -and $_.Path -and ${inFolder} }).Count`
  return {
    ...powerShell(machine, script),
    running: ({ code, stdout }) => code === 0 && Number(stdout) > 0,
  }
}

/** Prints the file version of a Windows program. */
export const fileVersionQuery = (path: string, machine: Machine): Query =>
  powerShell(machine, `(Get-Item -LiteralPath ${quote(path)}).VersionInfo.FileVersion`)

/** "1.2.3.0" is version 1.2.3; null when the text is no version. */
export function shortVersion(printed: string): string | null {
  const version = printed.trim()
  return /^\d+(?:\.\d+)*$/.test(version) ? version.replace(/^(\d+\.\d+\.\d+)\.0$/, '$1') : null
}

const powerShell = (machine: Machine, script: string): Query => ({
  file: win32.join(windowsDirs(machine).system32, 'WindowsPowerShell\\v1.0\\powershell.exe'),
  args: ['-NoProfile', '-NonInteractive', '-Command', script],
})

/** A text for PowerShell, which also takes typographic quotes for the end of one. */
const quote = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
