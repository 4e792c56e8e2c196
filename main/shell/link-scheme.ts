// Makes the application the system's handler of its own links. They come back as an argument of a new start.

import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { dataHome } from './folders'
import { shellCommand, windowsScript } from './launcher'
import { type Command, run } from './run'
import type { Start } from './types'

interface Scheme {
  /** As in "scheme://…". */
  scheme: string
  /** The application's name. */
  name: string
  /** The program that the system starts for a link. */
  program: string
  /** For an application that runs from its sources. */
  start?: Start
}

/**
 * The registry entries that Windows looks a scheme up in. For an application that runs from its sources they name Node.js
 * itself: anybody can write a link, and in the hands of a command script it could run something else.
 */
export function registryCommands({ scheme, program, start }: Scheme): Command[] {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const add = (...args: string[]): Command => ({ program: 'reg.exe', args: ['add', ...args, '/f'] })
  const commandParts = start ? [start.command[0], windowsScript(program)] : [program]
  const command = commandParts.map(part => `"${part}"`).join(' ')
  return [
    add(key, '/ve', '/d', `URL:${scheme}`),
    add(key, '/v', 'URL Protocol', '/d', ''),
    add(`${key}\\shell\\open\\command`, '/ve', '/d', `${command} "%1"`),
  ]
}

/**
 * macOS hands links only to a bundle, as an event that Node.js can't receive. So a small script of the system's own kind
 * becomes one, and passes them on.
 */
export function bundleCommands({ scheme, name, program, start }: Scheme): Command[] {
  if (!start) return [] // a packaged application's own bundle names its schemes
  const bundle = program.slice(0, program.indexOf('.app/') + '.app'.length)
  const infoFile = join(bundle, 'Contents', 'Info.plist')
  const quoted = shellCommand(start).replace(/["\\]/g, '\\$&')
  const script = [
    'on run',
    `do shell script "${quoted} > /dev/null 2>&1 &"`,
    'end run',
    'on open location link',
    `do shell script "${quoted} " & quoted form of link & " > /dev/null 2>&1 &"`,
    'end open location',
  ]
  const urlTypes = JSON.stringify([{ CFBundleURLName: name, CFBundleURLSchemes: [scheme] }])
  return [
    { program: 'osacompile', args: ['-o', bundle, ...script.flatMap(line => ['-e', line])] },
    {
      program: 'plutil',
      args: ['-replace', 'CFBundleIdentifier', '-string', `invalid.plovin.${scheme}`, infoFile],
    },
    { program: 'plutil', args: ['-replace', 'CFBundleURLTypes', '-json', urlTypes, infoFile] },
    // What was changed has to be signed again before the system starts it.
    { program: 'codesign', args: ['--force', '--sign', '-', bundle] },
    { program: LAUNCH_SERVICES, args: ['-f', bundle] },
  ]
}

const LAUNCH_SERVICES =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister'

export function desktopEntry({ scheme, name, program }: Scheme): string {
  const escaped = program
    .replace(/(["`$\\])/g, '\\$1')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')
  // Not every program that reads this knows quotes, so only a path that needs them has some.
  const isPlainPath = /^[\w./+-]+$/.test(program)
  const command = isPlainPath ? program : `"${escaped}"`
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${command} %u`,
    'NoDisplay=true',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')
}

/** Has the system open links of this scheme with the application. False when the system declines. */
export async function registerScheme(options: Scheme): Promise<boolean> {
  if (process.platform === 'darwin') return allSucceed(bundleCommands(options))
  if (process.platform === 'win32') return allSucceed(registryCommands(options))
  const { scheme } = options
  const folder = join(dataHome(), 'applications')
  const file = `${scheme}.desktop`
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, file), desktopEntry(options))
  return allSucceed([{ program: 'xdg-mime', args: ['default', file, `x-scheme-handler/${scheme}`] }])
}

async function allSucceed(commands: Command[]): Promise<boolean> {
  for (const command of commands) {
    if ((await run(command)).code !== 0) return false
  }
  return true
}
