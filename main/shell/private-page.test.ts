/*
 * Opens addresses through a system object whose home folder, search path and opening program
 * belong to the test. The opener is a shell script that each test supplies, so it can start a real
 * browser, do nothing or fail with a code. What counts is then read from outside: the request that
 * a server got, the list of processes, and the files left in the downloads.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from '../../scripts/browser.mjs'
import type { Browser } from './browser/browser'
import { createSystem } from './system'

const folder = () => {
  const made = mkdtempSync(join(tmpdir(), 'home-'))
  // The processes of a browser that was ended go on writing for a moment.
  onTestFinished(() => vi.waitFor(() => rmSync(made, { recursive: true, force: true })))
  return made
}

/** The system as a user has it whose addresses are opened by this script. */
function systemWith(opener: string, browser = '') {
  const home = folder()
  // On Linux the page's folder is made in here, and `mkdtempSync` doesn't create missing parents.
  mkdirSync(join(home, 'Downloads'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  writeFileSync(join(home, 'xdg-open'), `#!/bin/sh\n${opener}\n`, { mode: 0o755 })
  const system = createSystem({
    browser: {} as Browser,
    browserProgram: () => browser,
    testMode: true,
    openCommand: join(home, 'xdg-open'),
    launchEnv: { ...process.env, PATH: `${home}:${process.env.PATH}` } as Record<string, string>,
    anyWindow: () => null,
    onReport: () => {},
  })
  return { home, system }
}

// A browser takes its time to start on a busy machine.
test('a browser is taken to a secret address that no command line on the computer tells', async () => {
  const asked: string[] = []
  let seen = ''
  const server = createServer((request, response) => {
    if (request.url?.startsWith('/secret')) {
      asked.push(request.url)
      // The browser still waits for its answer here, so its command line is in the list. `ww`
      // keeps long lines from being cut.
      seen = execFileSync('ps', ['-ewwo', 'args'], { encoding: 'utf8' })
    }
    response.end('<title>Here</title>')
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await vi.waitFor(() => expect(server.listening).toBe(true))
  // The script notes its process id and its argument. `exec` then puts the browser in the shell's
  // place under the same id, so the test can end it by that number.
  const { home, system } = systemWith(`printf '%s\\n' "$$" "$1" > "$HOME/browser"
exec '${findBrowser()}' --headless --no-sandbox --no-first-run --disable-background-networking \\
  --remote-debugging-port=0 --user-data-dir="$HOME/profile" "$1"`)
  // Quotes, ampersand and angle brackets mean something in HTML and have to survive the page's
  // markup. The server sees the quotes as `%22` and the brackets as `%3C` and `%3E`, while `%20`
  // must not be encoded a second time.
  const path = '/secret-4711?a="1"&copy=<b>%20'
  await system.openAddress(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, {
    secret: true,
  })
  await vi.waitFor(() => expect(asked).toEqual(['/secret-4711?a=%221%22&copy=%3Cb%3E%20']))
  const [browser, file = ''] = readFileSync(join(home, 'browser'), 'utf8').split('\n')
  onTestFinished(() => void process.kill(Number(browser), 'SIGKILL'))
  // Finding the file's path proves that the list shows the browser's arguments; without that, the
  // missing address would prove nothing.
  expect(seen).toContain(file)
  expect(seen).not.toContain('secret-4711')
  expect(dirname(dirname(file))).toBe(join(home, 'Downloads'))
  expect([statSync(file).mode & 0o777, statSync(dirname(file)).mode & 0o777]).toEqual([0o600, 0o700])
})

test('where the desktop opens no addresses, the browser that draws the window does', async () => {
  const browser = join(folder(), 'browser')
  writeFileSync(browser, `#!/bin/sh\necho "$1" > "$0.log"\n`, { mode: 0o755 })
  const { system } = systemWith('exit 3', browser)
  await system.openAddress('https://example.com/docs')
  expect(readFileSync(`${browser}.log`, 'utf8')).toBe('https://example.com/docs\n')
  // A mail address isn't passed on to the browser, so the opener's own failure comes back.
  await expect(system.openAddress('mailto:ana@example.com')).rejects.toThrow('code 3')
})

test('the file is gone a minute later, and at once when no browser took it', async () => {
  // Only the timer that removes the page is faked, since the opener is a real process.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const taken = systemWith('exit 0')
  const files = (home: string) => readdirSync(join(home, 'Downloads'))
  await taken.system.openAddress('https://example.com/', { secret: true })
  expect(files(taken.home)).toHaveLength(1)
  vi.advanceTimersByTime(60_000)
  expect(files(taken.home)).toEqual([])

  const refused = systemWith('exit 3')
  await expect(refused.system.openAddress('https://example.com/', { secret: true })).rejects.toThrow('code 3')
  // No time was advanced for this one, so the removal can't be the timer's work.
  expect(files(refused.home)).toEqual([])
})
