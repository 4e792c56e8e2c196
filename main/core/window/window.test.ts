/*
 * Runs the window functions, the app handlers and the page watchdog against a fake shell, which
 * stands in for the desktop platform. Each test drives that shell with app events, page events or
 * requests, then checks the windows it holds, the log entries or the answers. The wording of
 * single page events is checked directly on `describeTrouble`, without a window or a log.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { PageEvent } from '../../shell/types'
import { initDiagnostics, readEntries } from '../diagnostics'
import { type FakeShell, fakeShell } from '../for-tests/fake-shell'
import { setShell } from '../shell'
import { createWindow, registerAppHandlers, showWindow } from '.'
import { describeTrouble } from './watchdog'

const setup = { files: '/app/renderer', devServer: null, background: false }
let shell: FakeShell

// `window.ts` reaches the platform through `shell()`, so a new fake for each test keeps windows
// and readiness from carrying over.
beforeEach(() => {
  shell = fakeShell('/nowhere')
  setShell(shell)
})

test('showing the window brings the open one forward, and opens one only when the application is ready', async () => {
  await showWindow(setup)
  expect(shell.windows.all()).toHaveLength(0)
  shell.emit('ready')
  await showWindow({ ...setup, background: true })
  expect(shell.windows.all()).toHaveLength(0)
  await showWindow(setup)
  await showWindow(setup)
  // The third call opens the window without bringing it forward; only the fourth finds it open,
  // hence a count of 1.
  expect(shell.windows.all().map(window => window.broughtForward)).toEqual([1])
})

test('the page’s troubles go to the log, a flood of them cut short', () => {
  const folder = mkdtempSync(join(tmpdir(), 'plovin-window-'))
  const log = initDiagnostics(folder, { hookConsole: false, hookFetch: false, hookProcess: false })
  // The burst limit reads nothing but `Date.now()`, so faking `Date` is enough and real timers
  // keep running.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => {
    vi.useRealTimers()
    log.stop()
    rmSync(folder, { recursive: true })
  })
  createWindow(setup)
  const window = shell.windows.all()[0]!
  const warn = (text: string) =>
    window.emitPage({
      type: 'console',
      level: 'warning',
      text,
      source: 'https://app.invalid/app.js?key=1',
      line: 7,
    })
  // One more than the limit of 50: message 51 is counted as dropped, not recorded.
  for (let n = 1; n <= 51; n++) warn(`${n}`)
  window.emitPage({ type: 'unresponsive' })
  // Exactly the window's length, which already starts a new one because the limit compares with
  // `>=`.
  vi.advanceTimersByTime(10_000)
  warn('later')
  const lines = readEntries({ kind: 'renderer' }).entries.map(entry => entry.message)
  // 50 warnings, the unresponsive entry, which bypasses the limit, the notice of 1 dropped
  // message, and "later" make 53.
  expect(lines).toHaveLength(53)
  expect(lines.slice(-4)).toEqual([
    'console.warning: 50 (https://app.invalid/app.js?key=%5Bredacted%5D:7)',
    'renderer unresponsive',
    'renderer console: 1 more messages dropped',
    'console.warning: later (https://app.invalid/app.js?key=%5Bredacted%5D:7)',
  ])
})

const loadFailed = { type: 'load-failed', code: -105, description: 'NAME_NOT_RESOLVED', url: '' } as const

// An expected `undefined` means that `describeTrouble` gave null, as for a console level outside
// `LEVELS` or the aborted load with code -3.
test.each<[PageEvent, string | undefined]>([
  [{ type: 'console', level: 'info', text: 'hello', source: '', line: 0 }, undefined],
  [
    { type: 'console', level: 'error', text: 'oh', source: 'chunk.js', line: 0 },
    'console.error: oh (chunk.js)',
  ],
  [{ type: 'gone', reason: null, code: null }, 'render process gone: unknown (exit code ?)'],
  [{ type: 'gone', reason: 'crashed', code: 5 }, 'render process gone: crashed (exit code 5)'],
  [
    { type: 'bridge-error', file: '/app/page.js', error: new TypeError('x') },
    'preload error in page.js: TypeError: x',
  ],
  [{ ...loadFailed, mainFrame: false }, 'did-fail-load -105 NAME_NOT_RESOLVED (subframe)'],
  [{ ...loadFailed, mainFrame: true, code: -3 }, undefined],
])('%o is written as %s', (event, message) => expect(describeTrouble(event)?.message).toBe(message))

test('the screens learn what the application is, open its documentation and pick a folder', async () => {
  registerAppHandlers()
  expect(await shell.ask('app:info')).toMatchObject({
    name: 'Plovin Arbenza',
    version: '1.2.3',
    isPackaged: false,
  })
  await shell.ask('app:open-docs')
  expect(shell.done).toEqual([expect.stringMatching(/^openAddress https:/)])
  // One queued answer serves the first pick; the second finds none left and gets null.
  shell.answers.push('/home/ana/shop')
  expect(await shell.ask('dialog:pick-directory')).toBe('/home/ana/shop')
  expect(await shell.ask('dialog:pick-directory')).toBeNull()
})
