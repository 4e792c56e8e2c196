// What the programs of each system are told. Those of macOS and Windows can't run here.

import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { browserArguments, windowArguments } from './browser/command'
import { browserPlaces } from './browser/places.mjs'
import { kdialog, osascript, windowsForms, zenity } from './dialogs/programs'
import { defaultUserData } from './folders'
import { launcherFor, writeLauncher } from './launcher'
import { bundleCommands, desktopEntry, registryCommands } from './link-scheme'
import { awakeCommand } from './power'
import type { Command } from './run'
import { isSafeAddress, openCommandFor, revealCommands } from './system'

/**
 * Joins with single blanks and no quotes, so a quote in an expected text below is part of an
 * argument itself, and an empty last argument leaves a blank at the end.
 */
const line = ({ program, args }: Command) => [program, ...args].join(' ')

// Each case spreads this one command and changes a single field, so a failure points to the flag
// of that field.
test('the browser listens on a port only when it is told one, and keeps its sandbox but for root', () => {
  const command = {
    program: 'chromium',
    profile: '/data/browser',
    page: 'data:,x',
    width: 1440,
    height: 900,
    headless: false,
    debugPort: null,
    root: false,
  }
  const usual = browserArguments(command).join(' ')
  expect(usual).toContain('--remote-debugging-pipe=cbor')
  expect(usual).not.toMatch(/debugging-port|headless|no-sandbox/)
  // The anchor at the end fixes the order too: profile, size and page come last, with nothing
  // after them.
  expect(usual).toMatch(/--user-data-dir=\/data\/browser --window-size=1440,900 --app=data:,x$/)
  // Port 0 is a port that was asked for, and only null means none. A check for truthiness would
  // drop the flag here.
  expect(browserArguments({ ...command, debugPort: 0 })).toContain('--remote-debugging-port=0')
  // Chromium refuses to start as root with its sandbox on. The helper that opens a further window
  // is a start of its own, so its arguments need the flag as well.
  expect(windowArguments({ ...command, root: true })).toContain('--no-sandbox')
  expect(usual).toContain('--do-not-de-elevate')
})

// Linux: the snap folder is taken out of PATH and put at the end, though it stands first there.
// That leaves six names in /usr/bin, then six in /snap/bin. Windows: the missing ProgramFiles(x86)
// is dropped, so three programs in two roots make six places, and Edge under LOCALAPPDATA is the
// last of them.
test.each([
  ['linux', { PATH: '/snap/bin:/usr/bin' }, /^\/usr\/bin\/chromium$/, /^\/snap\/bin\//],
  [
    'darwin',
    { HOME: '/Users/a' },
    /^\/Applications\/Google Chrome.app\/Contents\/MacOS\/Google Chrome$/,
    /Edge/,
  ],
  [
    'win32',
    { ProgramFiles: 'C:\\P', LOCALAPPDATA: 'C:\\L' },
    /^C:\\P\\Google\\Chrome\\Application\\chrome.exe$/,
    /^C:\\L\\Microsoft\\Edge\\Application\\msedge.exe$/,
  ],
])('%s: where a browser is looked for first and last', (platform, env, first, last) => {
  const places = browserPlaces(platform, env)
  expect(places[0]).toMatch(first)
  expect(places.at(-1)).toMatch(last)
})

// A variable of the system wins over the home folder, which the second and third cases fall back
// to. The separators follow the platform that is passed in, not the one the test runs on.
test.each([
  ['linux', { XDG_CONFIG_HOME: '/config' }, '/config/Plovin Arbenza'],
  ['linux', {}, '/home/a/.config/Plovin Arbenza'],
  ['darwin', {}, '/home/a/Library/Application Support/Plovin Arbenza'],
  ['win32', { APPDATA: 'C:\\Roaming' }, 'C:\\Roaming\\Plovin Arbenza'],
])('%s keeps user data in its usual place', (platform, env, folder) => {
  expect(defaultUserData(platform, env, '/home/a')).toBe(folder)
})

// Only web and mail addresses pass, in whatever case the scheme is written. The refused ones could
// start a program, run a script, or, like "-e payload", be read as an option by the program that
// opens addresses.
test.each([
  ['https://example.com/a b', true],
  ['HTTP://example.com', true],
  ['mailto:a@example.com', true],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['\\\\server\\share\\program.exe', false],
  ['-e payload', false],
  ['vscode://open', false],
])('%s is opened: %s', (address, opened) => expect(isSafeAddress(address)).toBe(opened))

/**
 * The "&" would end a command if a shell ever read this address.
 */
const url = 'https://example.com/?a=1&b=2'
const link = { scheme: 'plovin-sdlc', name: 'Plovin Arbenza' }
/**
 * The path holds a blank and both kinds of quotes, so that each layer of quoting below has
 * something to get wrong.
 */
const start = { command: ['/opt/node', `/home/a/it's "here"/start.mjs`], env: { DATA: '/data' } }
/**
 * In a file address the apostrophe, the blanks, the percent sign and the accented letter must all
 * be encoded: %27, %20, %25 and %C3%A9.
 */
const file = "/home/a/it's 100% é.md"

test.each([
  ['linux', openCommandFor('linux', '', url), `xdg-open ${url}`],
  ['macOS', openCommandFor('darwin', '/usr/bin/open', url), `/usr/bin/open ${url}`],
  [
    'Windows',
    openCommandFor('win32', '', url),
    `C:\\Windows\\System32\\rundll32.exe url.dll,FileProtocolHandler ${url}`,
  ],
  ['macOS', revealCommands('darwin', '/usr/bin/open', file)[0]!, `/usr/bin/open -R ${file}`],
  [
    'Windows',
    revealCommands('win32', '', 'C:\\a b.md')[0]!,
    'C:\\Windows\\explorer.exe /select,"C:\\a b.md"',
  ],
  [
    'Linux',
    revealCommands('linux', '', file)[0]!,
    'gdbus call --session --timeout 5 --dest org.freedesktop.FileManager1 --object-path ' +
      '/org/freedesktop/FileManager1 --method org.freedesktop.FileManager1.ShowItems ' +
      "['file:///home/a/it%27s%20100%25%20%C3%A9.md'] ",
  ],
  ['macOS', awakeCommand('darwin', 7), 'caffeinate -i -w 7'],
  [
    'Windows',
    registryCommands({
      ...link,
      program: 'C:\\d\\plovin-arbenza.cmd',
      start: { command: ['C:\\node.exe', 'C:\\a b\\start.mjs'], env: {} },
    })[2]!,
    'reg.exe add HKCU\\Software\\Classes\\plovin-sdlc\\shell\\open\\command /ve /d "C:\\node.exe" "C:\\d\\plovin-arbenza.mjs" "%1" /f',
  ],
])('%s: %#', (_, command, expected) => expect(line(command)).toBe(expected))

// A percent sign starts a field code in Exec, so a real one is doubled. The dollar sign needs a
// backslash inside quotes, and the entry's own string escaping doubles that backslash: the file
// holds two. A path without special characters stays unquoted.
test('a desktop entry starts the program whatever its path holds', () => {
  const entry = desktopEntry({ ...link, program: '/opt/50% $off/plovin' })
  expect(entry).toContain('Exec="/opt/50%% \\\\$off/plovin" %u\n')
  expect(entry).toContain('MimeType=x-scheme-handler/plovin-sdlc;')
  expect(desktopEntry({ ...link, program: '/opt/plovin' })).toContain('Exec=/opt/plovin %u\n')
})

// In sh nothing can be escaped between single quotes, so the apostrophe closes them, stands
// escaped on its own, and opens them again: 'it'\''s'. "$@" hands on the link as one argument. The
// macOS program has no text, since osacompile makes it.
test.each([
  [
    'linux',
    '/data/plovin-arbenza',
    `#!/bin/sh\nexec env DATA='/data' '/opt/node' '/home/a/it'\\''s "here"/start.mjs' "$@"\n`,
  ],
  ['darwin', '/data/Plovin Arbenza.app/Contents/MacOS/applet', null],
])('%s: the application is started again by a program of its own', (platform, path, text) =>
  expect(launcherFor(platform, '/data', 'Plovin Arbenza', start)).toEqual({ path, text }),
)

test('on Windows a link starts the application with its settings, and no command script gets to read it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'links-'))
  // Cleans up even when an expectation below fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const starter = join(folder, `it's "here" 100%.mjs`)
  // Prints the setting, then its own path and whatever arguments reached it, so that the output
  // shows what survived the way through the launcher.
  writeFileSync(starter, 'console.log(JSON.stringify([process.env.DATA, ...process.argv.slice(1)]))')
  const env = { DATA: 'C:\\new "data" 100%' }
  const launcher = launcherFor('win32', '/data', 'Plovin Arbenza', {
    command: [process.execPath, starter],
    env,
  })
  expect(launcher.path).toBe('\\data\\plovin-arbenza.cmd')
  // The code page 65001 is UTF-8, for paths with other letters. "start" takes its first quoted
  // argument as a window title, hence the empty one. Nothing here passes arguments on: links go to
  // the .mjs script directly.
  expect(launcher.text).toBe(
    `@chcp 65001 >nul\r\n@start "" /min "${process.execPath}" "\\data\\plovin-arbenza.mjs"\r\n`,
  )
  const script = join(folder, 'plovin-arbenza.mjs')
  // Both files are written into the temporary folder instead of the Windows paths, which this
  // system may not know as folders.
  writeLauncher({ ...launcher, path: join(folder, 'a.cmd'), script: { ...launcher.script!, path: script } })
  // Runs the script the way the registered command does, with the link as its one argument.
  const { stdout } = spawnSync(process.execPath, [script, 'plovin-sdlc://x?a=1&b="2"'], { encoding: 'utf8' })
  expect(JSON.parse(stdout)).toEqual([env.DATA, starter, 'plovin-sdlc://x?a=1&b="2"'])
})

test('on macOS a small bundle takes the links, and passes each on as one argument', () => {
  const { path: program } = launcherFor('darwin', '/data', 'Plovin Arbenza', start)
  const commands = bundleCommands({ ...link, program, start })
  // Only the program's name and its last argument are compared, but the order counts. Signing must
  // follow the changes to Info.plist, which would break an earlier signature, and the bundle is
  // registered when it is finished.
  expect(commands.map(({ program, args }) => [program.split('/').at(-1), args.at(-1)])).toMatchObject([
    ['osacompile', 'end open location'],
    ['plutil', '/data/Plovin Arbenza.app/Contents/Info.plist'],
    ['plutil', '/data/Plovin Arbenza.app/Contents/Info.plist'],
    ['codesign', '/data/Plovin Arbenza.app'],
    ['lsregister', '/data/Plovin Arbenza.app'],
  ])
  // Two layers of quoting: the command is quoted for sh, then its backslashes and double quotes
  // are escaped again for the AppleScript string. "quoted form of" does the same for the link when
  // it arrives. The redirection and the last "&" let the applet go on without waiting for the
  // application.
  expect(commands[0]!.args).toContain(
    `do shell script "exec env DATA='/data' '/opt/node' '/home/a/it'\\\\''s \\"here\\"/start.mjs' " & quoted form of link & " > /dev/null 2>&1 &"`,
  )
})

test('file dialogs get their texts as arguments, never as part of a script', () => {
  // Closes quotes and a bracket, holds a command substitution, and ends in something that looks
  // like an option of zenity.
  const evil = `"'); $(touch /tmp/x) --directory`
  const question = {
    kind: 'save' as const,
    title: evil,
    path: '/home/a/log.txt',
    filters: [{ name: 'Logs', extensions: ['log', 'txt'] }],
  }
  expect(zenity(question).args).toEqual([
    '--file-selection',
    '--save',
    '--confirm-overwrite',
    `--title=${evil}`,
    '--filename=/home/a/log.txt',
    '--file-filter=Logs | *.log *.LOG *.txt *.TXT',
  ])
  expect(kdialog(question).args).toEqual([
    '--title',
    evil,
    '--getsavefilename',
    '/home/a/log.txt',
    'Logs (*.log *.LOG *.txt *.TXT)',
  ])
  expect(JSON.parse(osascript(question).args.at(-1)!)).toEqual(question)
  // The last argument is the question and the one before it is the script, which must hold nothing
  // of the title.
  expect(osascript(question).args.at(-2)).not.toContain('touch')
  expect(JSON.parse(windowsForms(question).env?.PLOVIN_QUESTION ?? '')).toEqual(question)
  // A wholly different question gives the same arguments, so the script can't depend on the
  // question: that travels in the environment.
  expect(windowsForms(question).args).toEqual(windowsForms({ kind: 'open' }).args)
})
