// What is left when processes end, however they end.

import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { isAlive } from '../core/process'
import { findBrowser } from './browser/find'
import { buildSmallApp } from './for-tests/build'

const folder = mkdtempSync(join(tmpdir(), 'plovin-process-'))
const files = join(folder, 'site')
const children: ChildProcess[] = []
let program: string

beforeAll(async () => {
  program = await buildSmallApp(join(folder, 'app'))
  mkdirSync(files)
  writeFileSync(join(files, 'index.html'), '<!doctype html><script src="page.js"></script>')
  // The page asks for the process ids and hands them back, so the tests take a "page" entry as the
  // sign that a window is up and its script runs.
  writeFileSync(join(files, 'page.js'), `plovin.ask('pids').then(pids => plovin.ask('say', pids))`)
}, 60_000)

afterAll(() => {
  for (const child of children) child.kill('SIGKILL')
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
})

/**
 * Starts the small application with its data under `data`; two starts with the same name share one
 * folder. Each line of its output is a JSON array that begins with the event's name, and `said`
 * keeps them in order.
 */
function start(data: string, env: Record<string, string> = {}, ...args: string[]) {
  const child = spawn(process.execPath, [program, ...args], {
    env: { ...process.env, DATA: join(folder, data), FILES: files, ...env },
  })
  children.push(child)
  const said: [what: string, ...rest: unknown[]][] = []
  createInterface(child.stdout).on('line', line => said.push(JSON.parse(line)))
  let errors = ''
  child.stderr.on('data', text => {
    errors += text
  })
  // Listens from the start, so that an early end isn't missed. The code is null when a signal
  // ended the process, so a 0 after a signal means that the application caught it and quit by
  // itself.
  const ended = new Promise<number | null>(resolve => child.once('exit', resolve))
  return { child, said, ended, errors: () => errors, pids: () => heard<number[]>(said, 'page') }
}

/**
 * Waits for an entry of this name and gives its first value. It takes the earliest one, so after a
 * window has opened again it still gives the first window's ids.
 */
const heard = <T>(said: [string, ...unknown[]][], what: string) =>
  vi.waitFor(() => {
    const found = said.find(([name]) => name === what)
    expect(found).toBeDefined()
    return found![1] as T
  })

const running = (pids: number[]) => pids.filter(isAlive)

/** The browser's helpers end a moment after it. */
const allGone = (pids: number[]) => vi.waitFor(() => expect(running(pids)).toEqual([]))

test('a killed application takes its browser along, and the next start opens the same profile', async () => {
  const first = start('killed', { LOCK: '1' })
  // Some of the browser's helpers end by themselves.
  const pids = running(await first.pids())
  expect(pids.length).toBeGreaterThan(1)
  // This signal can't be caught, so no code of the application runs to end its browser.
  first.child.kill('SIGKILL')

  const next = start('killed', { LOCK: '1' })
  await next.pids()
  await allGone(pids)

  // `next` still holds the lock, so this start passes its link on and ends without ever showing a
  // page.
  const second = start('killed', { LOCK: '1' }, 'plovin-sdlc://runs/run_1')
  expect(await second.ended).toBe(0)
  expect(second.said).toEqual([['will-quit']])
  expect(await heard(next.said, 'second-instance')).toEqual(['plovin-sdlc://runs/run_1'])

  next.child.kill('SIGTERM')
  expect(await next.ended).toBe(0)
  expect(next.said.at(-1)).toEqual(['will-quit'])
  await allGone(await next.pids())
})

test('however often the browser fails, the application goes on and opens its window again', async () => {
  const { child, said, ended, pids } = start('failing')
  await pids()
  // Each round kills the browser of the newest window. In round 2 that is the second "page" entry,
  // at index 1, and a third one has to follow.
  for (const times of [1, 2, 3]) {
    const [browser] = said.filter(([what]) => what === 'page')[times - 1]![1] as number[]
    process.kill(browser!, 'SIGKILL')
    const windows = () => said.filter(([what]) => what === 'page').length
    await vi.waitFor(() => expect(windows()).toBe(times + 1))
  }
  child.kill('SIGTERM')
  expect(await ended).toBe(0)
})

test.skipIf(process.platform === 'win32')(
  'when the display is gone, the application ends as at a quit',
  async () => {
    const gone = join(folder, 'gone')
    const browser = join(folder, 'browser.sh')
    const lost = `echo 'The platform failed to initialize.  Exiting.' >&2; exit 1`
    // Stands before the real browser and passes everything on, until the file `gone` exists. From
    // then on it fails with the message of a browser without a display.
    writeFileSync(
      browser,
      `#!/bin/sh\n[ -e "${gone}" ] && { ${lost}; }\nexec "${findBrowser(null)}" "$@"\n`,
      {
        mode: 0o755,
      },
    )
    const { ended, said, pids } = start('display', { BROWSER: browser })
    const [browserPid] = await pids()
    // The file has to be there before the browser dies, or the next one would start as usual.
    writeFileSync(gone, '')
    process.kill(browserPid!, 'SIGKILL')
    expect(await ended).toBe(0)
    expect(said.at(-1)).toEqual(['will-quit'])
  },
)

test('two instances on one folder both have a window', async () => {
  const first = start('shared')
  await first.pids()
  // Without `LOCK` the second start doesn't hand over to the first, though both use the same data
  // folder.
  const second = start('shared')
  expect(running(await second.pids())).not.toEqual([])
  second.child.kill('SIGINT')
  first.child.kill('SIGHUP')
  expect([await first.ended, await second.ended]).toEqual([0, 0])
})

test('without a browser it says so and ends', async () => {
  const { ended, errors, said } = start('none', { BROWSER: '/no/browser' })
  // Unlike the quits above, this end reports a failure by its code, but "will-quit" is still said.
  expect(await ended).toBe(1)
  expect(errors()).toBe('The browser that is set, /no/browser, is not a program on this computer.\n')
  expect(said).toEqual([['will-quit']])
})
