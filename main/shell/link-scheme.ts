// Makes the application the system's handler of its own links. They come back as an argument of a new start.

import { mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Command, run } from './run'

/** The registry entries that Windows looks a scheme up in. */
export function registryCommands(scheme: string, program: string): Command[] {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const add = (...args: string[]): Command => ({ program: 'reg.exe', args: ['add', ...args, '/f'] })
  return [
    add(key, '/ve', '/d', `URL:${scheme}`),
    add(key, '/v', 'URL Protocol', '/d', ''),
    add(`${key}\\shell\\open\\command`, '/ve', '/d', `"${program}" "%1"`),
  ]
}

export function desktopEntry(scheme: string, name: string, program: string): string {
  const quoted = program
    .replace(/(["`$\\])/g, '\\$1')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec="${quoted}" %u`,
    'NoDisplay=true',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')
}

/** False when the system declines. On macOS the bundle itself names its schemes. */
export async function registerScheme(scheme: string, name: string, program: string): Promise<boolean> {
  if (process.platform === 'darwin') return true
  if (process.platform === 'win32') return allSucceed(registryCommands(scheme, program))
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const file = `${scheme}.desktop`
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, file), desktopEntry(scheme, name, program))
  return allSucceed([{ program: 'xdg-mime', args: ['default', file, `x-scheme-handler/${scheme}`] }])
}

async function allSucceed(commands: Command[]): Promise<boolean> {
  for (const command of commands) if ((await run(command)).code !== 0) return false
  return true
}
