// The whole shell against the installed browser, without a screen. Playwright stands in for the person at the window.

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { createShell, type PageEvent, type Shell, type ShellOptions, type ShellWindow } from './index'

const folder = mkdtempSync(join(tmpdir(), 'plovin-shell-'))
const files = join(folder, 'site')
const opened: string[] = []

/** What the application's build makes of its bridge: a classic script. */
const bridgeScript = `var bridgeScript = function (port, platform) {
  return {
    platform,
    ask: (channel, ...args) => port.invoke(channel, ...args),
    tell: (channel, ...args) => port.send(channel, ...args),
    on: (channel, run) => port.on(channel, run),
  }
}`

const site = `<!doctype html><title>Site</title>
<script src="./first.js"></script>
<body>
<a id="web" href="https://example.com/docs">web</a>
<a id="relative" href="readme.md">relative</a>
<a id="file" href="file:///etc/passwd">file</a>
<a id="route" href="#/route">route</a>`

/** A shell whose window is open, with the page as a person has it before them. */
async function start(data: string, more: Partial<ShellOptions> = {}) {
  const shell = createShell({
    name: 'plovin-arbenza-test',
    version: '1.2.3',
    packaged: false,
    testMode: true,
    background: true,
    debugPort: 0,
    userDataDir: join(folder, data),
    browser: null,
    openCommand: '',
    launchEnv: { ...process.env } as Record<string, string>,
    bridgeScript,
    ...more,
  })
  const window = shell.windows.create({
    width: 1440,
    height: 900,
    minWidth: 1120,
    minHeight: 720,
    background: '#0B1220',
    files,
    devServer: null,
  })
  const events: PageEvent[] = []
  window.on('page', event => events.push(event))
  return { shell, window, events, page: await personAt(window, data) }
}

async function personAt(window: ShellWindow, data: string): Promise<Page> {
  await window.evaluate('0', 30_000)
  const [port] = readFileSync(join(folder, data, 'browser', 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const page = browser.contexts()[0]?.pages()[0]
  if (!page) throw new Error('The browser shows no page.')
  await page.waitForLoadState()
  return page
}

/** `quit` would end this process, which belongs to the tests. */
async function quit(shell: Shell): Promise<void> {
  const ended = new Promise<void>(resolve => void shell.app.on('will-quit', resolve))
  shell.app.quit()
  await ended
}

/** The bridge as the page has it. */
declare const plovin: {
  platform: string
  ask(channel: string, ...args: unknown[]): Promise<unknown>
  tell(channel: string, ...args: unknown[]): void
  on(channel: string, run: (value: unknown) => void): () => void
}

beforeAll(() => {
  mkdirSync(files, { recursive: true })
  writeFileSync(join(files, 'index.html'), site)
  writeFileSync(join(files, 'first.js'), 'window.names = Object.getOwnPropertyNames(window)')
  vi.spyOn(process, 'exit').mockImplementation((() => {}) as never)
})

afterAll(() => {
  rmSync(folder, { recursive: true, force: true })
})

describe('the window', { timeout: 30_000 }, () => {
  let shell: Shell
  let window: ShellWindow
  let page: Page
  let events: PageEvent[]

  beforeAll(async () => {
    ;({ shell, window, page, events } = await start('window'))
  }, 60_000)
  afterAll(() => quit(shell))
  beforeEach(() => void (opened.length = 0))

  test('answers the page over the bridge', async () => {
    const told: unknown[] = []
    shell.bridge.handle('echo', (from, ...args) => [from === window, args.length, ...args])
    shell.bridge.handle('nothing', () => {})
    shell.bridge.handle('broken', () => {
      throw new Error('It broke.')
    })
    shell.bridge.listen('told', (_, ...args) => told.push(args))
    expect(() => shell.bridge.handle('echo', () => {})).toThrow('already')

    const answers = await page.evaluate(() => {
      const failure = (error: Error) => error.message
      const circle: unknown[] = []
      circle.push(circle)
      plovin.tell('told', 1, { a: null })
      plovin.tell('nobody')
      return Promise.all([
        plovin.ask('echo', undefined, 'é€😀', null, undefined),
        plovin.ask('nothing'),
        plovin.ask('broken').catch(failure),
        plovin.ask('unknown').catch(failure),
        plovin.ask('echo', circle).catch(() => 'refused'),
        plovin.ask('echo', 'x'.repeat(300_000)).then(answer => (answer as string[])[2]?.length),
      ])
    })
    expect(answers).toEqual([
      [true, 3, null, 'é€😀', null],
      undefined,
      'It broke.',
      'Nothing answers on the channel unknown.',
      'refused',
      300_000,
    ])
    expect(told).toEqual([[1, { a: null }]])
    expect(events).toEqual([])
  })
})
