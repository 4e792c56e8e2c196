// What starts the application again from outside: a link, or another application that found us in the status file. Run
// from its sources, the application is Node.js with a script, which neither of them can name; so one small program does.

import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, posix, win32 } from 'node:path'
import type { Start } from './types'

interface Launcher {
  /** The program to start. */
  path: string
  /** What stands in that program. Null on macOS, where the system makes it. */
  text: string | null
  /** On Windows: the script that Node.js runs, whether the launcher or a link starts it. */
  script?: { path: string; text: string }
}

const shellQuoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`

/** The start as one line for `sh`, with its settings. */
export const shellCommand = ({ command, env }: Start): string => {
  const settings = Object.entries(env).map(([name, value]) => `${name}=${shellQuoted(value)}`)
  return ['exec env', ...settings, ...command.map(shellQuoted)].join(' ')
}

export function launcherFor(platform: string, folder: string, name: string, start: Start): Launcher {
  // The system starts a bundle by its name, and its program is the one that macOS puts there.
  if (platform === 'darwin') {
    return { path: posix.join(folder, `${name}.app`, 'Contents', 'MacOS', 'applet'), text: null }
  }
  if (platform === 'win32') {
    const path = win32.join(folder, 'plovin-arbenza.cmd')
    const script = { path: windowsScript(path), text: scriptFor(start) }
    const node = start.command[0] ?? ''
    // Takes no arguments: a link could make this kind of script run something else.
    const line = `@start "" /min "${batchText(node)}" "${batchText(script.path)}"`
    return { path, text: ['@chcp 65001 >nul', line, ''].join('\r\n'), script }
  }
  return {
    path: posix.join(folder, 'plovin-arbenza'),
    text: `#!/bin/sh\n${shellCommand(start)} "$@"\n`,
  }
}

/**
 * The script beside the launcher, with the settings of this instance. The registry, which links start from, has no place
 * for them, and a link without them would open another workspace.
 */
export const windowsScript = (launcher: string): string => launcher.replace(/\.cmd$/, '.mjs')

const scriptFor = ({ command: [, script = ''], env }: Start): string =>
  [
    "import { pathToFileURL } from 'node:url'",
    `Object.assign(process.env, ${JSON.stringify(env)})`,
    `process.argv[1] = ${JSON.stringify(script)}`,
    'await import(pathToFileURL(process.argv[1]))',
    '',
  ].join('\n')

/** Batch files read `%name%` as a variable. */
const batchText = (text: string) => text.replaceAll('%', '%%')

/** Written anew when the application has moved, or runs on another Node.js. Without it everything else still works. */
export function writeLauncher({ path, text, script }: Launcher): void {
  try {
    if (script) writeChanged(script.path, script.text)
    if (text !== null) writeChanged(path, text)
  } catch (error) {
    console.warn(`[plovin] Links can’t open the application: ${(error as Error).message}`)
  }
}

function writeChanged(path: string, text: string): void {
  if (readText(path) === text) return
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  chmodSync(path, 0o755)
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
