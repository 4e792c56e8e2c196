// The whole shell against the installed browser, without a screen. Playwright stands in for the person at the window.

import { randomUUID } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { createShell, type PageEvent, type Shell, type ShellWindow } from './index'

const folder = mkdtempSync(join(tmpdir(), 'plovin-shell-'))
const files = join(folder, 'site')
const opened = join(folder, 'opened')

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
<a id="sign-in" href="https://example.com/sign-in?state=4711">sign in</a>
<a id="relative" href="readme.md">relative</a>
<a id="file" href="file:///etc/passwd">file</a>
<a id="route" href="#/route">route</a>`

/** A shell whose window is open, with the page as a person has it before them. */
async function start(data: string, devServer: string | null = null, script = bridgeScript) {
  // `data` names a folder for this shell's user data, where `personAt` later looks for the
  // browser's port. `folder` comes first in the PATH for launched programs, so the `xdg-open`
  // written there is found before the system's own.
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
    launchEnv: { PATH: `${folder}:${process.env.PATH}` },
    bridgeScript: script,
  })
  // Later tests count on these sizes: the captured picture must be 1440 wide, and a window made
  // too narrow must return to 1120.
  const window = shell.windows.create({
    width: 1440,
    height: 900,
    minWidth: 1120,
    minHeight: 720,
    background: '#0B1220',
    files,
    devServer,
  })
  // The listener is added before anything is awaited, so events of the first load are recorded
  // too. The test with the throwing bridge script needs that.
  const events: PageEvent[] = []
  window.on('page', event => events.push(event))
  return { shell, window, events, page: await personAt(window, data) }
}

/**
 * Connects Playwright to the browser that draws `window`, and returns its first page. A test calls
 * it again after the browser was closed or killed, because the earlier `Page` belongs to the
 * connection that ended.
 */
async function personAt(window: ShellWindow, data: string): Promise<Page> {
  // An answer to this trivial expression shows that the browser runs and the page can be reached.
  // The port file is read only after that.
  await window.evaluate('0', 30_000)
  const [port] = readFileSync(join(folder, data, 'browser', 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const page = browser.contexts()[0]?.pages()[0]
  if (!page) throw new Error('The browser shows no page.')
  page.on('dialog', () => {}) // else Playwright answers the question whether to leave the page before the shell does
  await page.waitForLoadState()
  return page
}

/** The machine may be busy. */
const soon = <T>(check: () => T) => vi.waitFor(check)

/** `quit` would end this process, which belongs to the tests. */
async function quit(shell: Shell): Promise<void> {
  // The listener is added before `quit` is called, so the event can't pass unheard.
  const ended = new Promise<void>(resolve => void shell.app.on('will-quit', resolve))
  shell.app.quit()
  await ended
}

/** The bridge as the page has it. */
declare const plovin: {
  platform: string
  ask(channel: string, ...args: unknown[]): Promise<unknown>
  tell(channel: string, ...args: unknown[]): void
  /**
   * Returns the function that takes the listener off again.
   */
  on(channel: string, run: (value: unknown) => void): () => void
}

beforeAll(() => {
  mkdirSync(files, { recursive: true })
  writeFileSync(join(files, 'index.html'), site)
  // The list is made before it is assigned, so `names` isn't in it. It holds what the page's first
  // script finds on `window`, including what was put there before that script ran.
  writeFileSync(join(files, 'first.js'), 'window.names = Object.getOwnPropertyNames(window)')
  // Stands in for the system's program that opens addresses.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 })
  vi.spyOn(process, 'exit').mockImplementation((() => {}) as never)
})

afterAll(() => {
  rmSync(folder, { recursive: true, force: true })
})

// The tests of this group share one shell and one page, and build on each other. The handlers
// `echo` and `nothing`, registered in the first test, answer requests in later ones, so a later
// test can't simply run alone or move to the front.
describe('the window', () => {
  let shell: Shell
  let window: ShellWindow
  let page: Page
  let events: PageEvent[]

  beforeAll(async () => {
    ;({ shell, window, page, events } = await start('window'))
  }, 60_000)
  afterAll(() => quit(shell))

  test('answers the page over the bridge', async () => {
    const told: unknown[] = []
    // The answer starts with two facts, whether the asking window was recognised and how many
    // arguments came, so the arguments themselves begin at index 2.
    shell.bridge.handle('echo', (from, ...args) => [from === window, args.length, ...args])
    shell.bridge.handle('nothing', () => {})
    shell.bridge.handle('broken', () => {
      throw new Error('It broke.')
    })
    shell.bridge.listen('told', (_, ...args) => told.push(args))
    // A second handler for a channel is refused and the first one stays, as the answers on `echo`
    // below show.
    expect(() => shell.bridge.handle('echo', () => {})).toThrow('already')

    const answers = await page.evaluate(() => {
      const failure = (error: Error) => error.message
      const circle: unknown[] = []
      // An array that contains itself can't be written as JSON. The request must be rejected
      // instead of waiting forever.
      circle.push(circle)
      plovin.tell('told', 1, { a: null })
      plovin.tell('nobody')
      return Promise.all([
        plovin.ask('echo', undefined, 'é€😀', null, undefined),
        plovin.ask('nothing'),
        plovin.ask('broken').catch(failure),
        plovin.ask('unknown').catch(failure),
        plovin.ask('echo', circle).catch(() => 'refused'),
        // Wherever such a text is cut, no character may be.
        ...['', 'x'].map(start => {
          // Each emoji takes two UTF-16 units, so the texts are 300,000 and 300,001 units long.
          // The `x` shifts every pair by one: a cut at a given place that falls between two emojis
          // in one text falls inside an emoji in the other.
          const long = start + '😀'.repeat(150_000)
          return plovin.ask('echo', long).then(answer => (answer as string[])[2] === long)
        }),
      ])
    })
    // Four arguments were passed to the first request, but three arrive: the `undefined` at the
    // end is dropped, while the one at the start becomes null and so keeps the places of the
    // others.
    expect(answers).toEqual([
      [true, 3, null, 'é€😀', null],
      undefined,
      'It broke.',
      'Nothing answers on the channel unknown.',
      'refused',
      true,
      true,
    ])
    // `tell` gives nothing to wait for, but both messages left before the requests that have been
    // answered by now. The one to `nobody` leaves no trace, neither here nor among the events.
    expect(told).toEqual([[1, { a: null }]])
    expect(events).toEqual([])
  })

  test('shows the page one new name', async () => {
    // An empty frame supplies the names that any window has in this browser. The frame must not
    // have the bridge itself, or `plovin` would count as usual and the list would be empty.
    const added = await page.evaluate(() => {
      const plain = document.body.appendChild(document.createElement('iframe')).contentWindow!
      const usual = new Set(Object.getOwnPropertyNames(plain))
      return (globalThis as unknown as { names: string[] }).names.filter(name => !usual.has(name))
    })
    expect(added).toEqual(['plovin'])
    // `Object.assign` throws when a property can't be written, and otherwise returns its target.
    // So false means refused, both for a member of the bridge and for the global name itself.
    const changed = await page.evaluate(() => {
      const tries = [
        () => Object.assign(plovin, { ask: null }),
        () => Object.assign(globalThis, { plovin: 1 }),
      ]
      return tries.map(attempt => {
        try {
          return Boolean(attempt())
        } catch {
          return false
        }
      })
    })
    expect(changed).toEqual([false, false])
  })

  // The addresses in the order of opening. One that was opened twice stands here twice, so
  // comparing the whole list also finds doubled openings.
  const addresses = () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : [])

  // Each row has a name, an act and the address that must reach the system, or null if nothing may
  // be opened. The acts are functions because `page` has no value yet when this table is built.
  test.each([
    ['a click', () => page.click('#web'), 'https://example.com/docs'],
    ['a click with Ctrl', () => page.click('#web', { modifiers: ['Control'] }), 'https://example.com/docs'],
    ['a middle click', () => page.click('#web', { button: 'middle' }), 'https://example.com/docs'],
    [
      'a new window',
      () => page.evaluate(() => void open('https://example.com/new')),
      'https://example.com/new',
    ],
    [
      'a click with Ctrl that the shell does not see',
      async () => {
        // The click stops at the link, so listeners further up that wait for it to bubble don't
        // get it. `once` removes this listener after one click, which leaves the link as it was
        // for the rows that follow.
        await page.evaluate(() => {
          const link = document.querySelector('#web')
          link?.addEventListener('click', event => event.stopPropagation(), { once: true })
        })
        await page.click('#web', { modifiers: ['Control'] })
      },
      'https://example.com/docs',
    ],
    [
      'a script that leaves',
      () => page.evaluate(() => location.assign('https://example.com/away')),
      'https://example.com/away',
    ],
    ['a file', () => page.click('#file'), null],
    ['a path of its own', () => page.click('#relative'), null],
    ['its own route in a new window', () => page.click('#route', { modifiers: ['Shift'] }), null],
  ])('leaves the page where it is after %s', async (_, act, address) => {
    // Clears what an earlier row opened. `force` is needed because the file may not exist.
    rmSync(opened, { force: true })
    const before = page.url()
    await act()
    if (address) await soon(() => expect(addresses()).toEqual([address]))
    // A request that follows the refused one proves that the page still lives.
    await page.evaluate(() => plovin.ask('nothing'))
    expect(page.url()).toBe(before)
    expect(page.context().pages()).toHaveLength(1)
    // Compared again after the round trip over the bridge, by when a second opening may have been
    // logged. For the rows with null this is the check that nothing was opened.
    expect(addresses()).toEqual(address ? [address] : [])
  })

  test('names no address in a command line that may be somebody’s sign-in', async () => {
    rmSync(opened, { force: true })
    // `onTestFinished` restores the variable even if an expectation below fails, so the changed
    // home folder doesn't reach later tests.
    vi.stubEnv('HOME', folder)
    onTestFinished(() => void vi.unstubAllEnvs())
    await page.click('#sign-in')
    // What was handed over is an absolute path that ends in `.html` and has no question mark. The
    // address with its `state=4711` stands inside that file instead.
    await soon(() => expect(addresses()).toEqual([expect.stringMatching(/^\/[^?]+\.html$/)]))
    expect(readFileSync(addresses()[0] ?? '', 'utf8')).toContain('https://example.com/sign-in?state=4711')
  })

  test('keeps the page to itself and to its own files', async () => {
    const refused = await page.evaluate(async () => {
      const found: string[] = []
      const all = new Promise<void>(resolve =>
        addEventListener('securitypolicyviolation', event => {
          // `push` returns the new length, so the promise resolves at the third violation: one
          // each for the inline script, the frame and the request. If one of them were allowed,
          // the test would run into its time limit.
          if (found.push(event.effectiveDirective) === 3) resolve()
        }),
      )
      const add = (tag: string, more: object) =>
        document.body.append(Object.assign(document.createElement(tag), more))
      add('script', { textContent: 'window.inline = true' })
      add('iframe', { src: 'https://example.com/' })
      await fetch('https://example.com/').catch(() => {})
      await all
      // The names are sorted because the order of the three events isn't fixed. The last value
      // tells whether the inline script ran in spite of the policy.
      return [...found.sort(), 'inline' in globalThis]
    })
    expect(refused).toEqual(['connect-src', 'frame-src', 'script-src-elem', false])
    const status = (path: string) => page.evaluate(async address => (await fetch(address)).status, path)
    // The target exists, one level above the site. So the 404 for the link, and for `%2e%2e%2f`,
    // which decodes to `../`, means that the file was refused and not merely missing.
    symlinkSync(join(folder, 'xdg-open'), join(files, 'link'))
    expect(await Promise.all(['/first.js', '/%2e%2e%2fxdg-open', '/link', '/none'].map(status))).toEqual([
      200, 404, 404, 404,
    ])
  })

  test('pushes in order, whatever the length, and drops what an earlier page asked for', async () => {
    await page.evaluate(() => {
      const heard: unknown[] = []
      Object.assign(globalThis, { heard })
      plovin.on('count', value => heard.push(String(value).length))
      // A listener that throws must not keep later pushes from the listener before it.
      plovin.on('count', () => {
        throw new Error('A screen failed.')
      })
      const off = plovin.on('count', () => heard.push('never'))
      off()
    })
    // Short values follow very long ones, so a short one that overtook a long one would show up in
    // the recorded lengths.
    for (const length of [1, 400_000, 2, 100_000, 3]) window.push('count', 'x'.repeat(length))
    const heard = () => page.evaluate(() => (globalThis as unknown as { heard?: unknown }).heard)
    await soon(async () => expect(await heard()).toEqual([1, 400_000, 2, 100_000, 3]))

    // The handler stores its `resolve` here, which lets the test hold back the answer until the
    // page that asked is gone.
    const slow: ((value: string) => void)[] = []
    shell.bridge.handle('slow', () => new Promise(resolve => slow.push(resolve)))
    await page.evaluate(() => void plovin.ask('slow'))
    await soon(() => expect(slow).toHaveLength(1))
    await page.reload()
    slow[0]?.('too late')
    shell.bridge.broadcast('count', 'to nobody')
    // The first request after the load has the same number as the one that was dropped.
    expect(await page.evaluate(() => plovin.ask('echo', 'new'))).toEqual([true, 1, 'new'])
    // The reload wiped the globals and listeners of the old page. The list would exist again only
    // if something had carried them over.
    expect(await heard()).toBeUndefined()
  })

  test('pushes only what is new, and all of it again when something got lost', async () => {
    const lines = (from: number, count: number) =>
      Array.from({ length: count }, (_, at) => ({ text: `${from + at} tickets were sold in the last hour` }))
    const view = { run: { id: 7, error: null }, lines: lines(0, 100), more: { a: 1 } as object | null }
    // Each step changes the view differently: three lines are added at the end, then the range
    // moves from 0–102 to 40–139, then the lines vanish, then other fields change. `JSON.parse`
    // makes `__proto__` an ordinary own key, which an object literal would not. The last view
    // equals the one before it and must be heard all the same.
    const views = [
      view,
      { ...view, lines: lines(0, 103) },
      { ...view, lines: lines(40, 100) },
      { ...view, lines: [], more: JSON.parse('{ "__proto__": 2, "a": 1 }') },
      { ...view, run: { id: 8, error: ['Stopped'] }, more: null },
      view,
      view,
    ]
    await page.evaluate(() => {
      const heard: string[] = []
      Object.assign(globalThis, { heard })
      plovin.on('view', value => heard.push(JSON.stringify(value)))
    })
    const heard = () => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard)
    for (const each of views) window.push('view', each)
    const inner = { done: false }
    // `freeze` reaches only the outer object, so `inner` can still change. A comparison that took
    // a frozen object for unchanged would miss it.
    const held = { ...view, more: Object.freeze({ inner }) }
    // The expected texts are made now, because `inner` is changed in place further down and `held`
    // would then read differently.
    const sent = [...views, held].map(each => JSON.stringify(each))
    window.push('view', held)
    inner.done = true
    window.push('view', held)
    sent.push(JSON.stringify(held))
    await soon(async () => expect(await heard()).toEqual(sent))

    const long = { ...view, lines: lines(0, 2000) }
    // The page's next use of `DecompressionStream` fails, and puts the real class back before it
    // throws. So one message gets lost and the following ones can be read again.
    await page.evaluate(() => {
      const { DecompressionStream } = globalThis
      class Broken {
        constructor() {
          Object.assign(globalThis, { DecompressionStream })
          throw new Error('Lost on purpose')
        }
      }
      Object.assign(globalThis, { DecompressionStream: Broken })
    })
    window.push('view', long)
    // Differs from `long` in one small field. The page never received `long`, so the difference
    // alone would be of no use to it: the whole view has to come again.
    const next = { ...long, more: { a: 2 } }
    window.push('view', next)
    // One more entry, not two: the lost view isn't delivered late.
    await soon(async () => expect(await heard()).toHaveLength(sent.length + 1))
    expect((await heard()).at(-1) === JSON.stringify(next)).toBe(true)
  })

  test('works in the page beside its scripts', async () => {
    await page.evaluate(() => Object.assign(globalThis, { secret: 1 }))
    // The expression shares the document with the page, but not its globals: the title is there,
    // `secret` is not.
    expect(await window.evaluate('[typeof secret, document.title]', 5000)).toEqual(['undefined', 'Site'])
    await expect(window.evaluate('new Promise(() => {})', 50)).rejects.toThrow('50 ms')
    await expect(window.evaluate('missing()', 5000)).rejects.toThrow('missing is not defined')
    await page.evaluate(() => location.replace('#/stage/3'))
    await soon(() => expect(window.url).toMatch(/\/index\.html#\/stage\/3$/))
    // A PNG has its name in bytes 1 to 3. Its width is a big-endian number at offset 16, after 8
    // bytes of signature, 4 of length and 4 of chunk type.
    const picture = Buffer.from(await window.capture())
    expect([picture.toString('latin1', 1, 4), picture.readUInt32BE(16)]).toEqual(['PNG', 1440])
    await shell.system.copyText('copied "text"')
    expect(shell.system.versions().browser).toMatch(/^\d+\./)
    expect(shell.system.locale().languages).toContain('en-US')
    expect((await shell.system.processes()).map(({ type }) => type)).toContain('browser')
  })

  // Each question opens a window of its own.
  test('asks with buttons that only a person can press, and with the browser’s own file dialog', async () => {
    const question = {
      message: 'Quit <b>now</b>?',
      detail: '• One',
      buttons: ['Keep working', 'Quit'],
      cancel: 0,
    }
    // Asks the question, lets `act` treat its window as a person would, and returns the index of
    // the button that counts as pressed. Nothing is awaited between asking and waiting for the new
    // page, so its event can't be missed.
    const press = async (act: (dialog: Page) => Promise<void>, signal?: AbortSignal) => {
      const asked = shell.dialogs.warn({ ...question, signal }, window)
      const dialog = await page.context().waitForEvent('page')
      await dialog.getByText('Quit <b>now</b>?').waitFor()
      expect(shell.windows.all()).toHaveLength(1)
      await act(dialog).catch(() => {}) // the window may be gone before the key is up
      return asked
    }
    // Only the click on the second button gives 1. Escape, Enter, closing the window and the abort
    // signal all give 0, the index in `cancel`.
    expect(await press(dialog => dialog.getByRole('button', { name: 'Quit' }).click())).toBe(1)
    expect(await press(dialog => dialog.keyboard.press('Escape'))).toBe(0)
    expect(await press(dialog => dialog.keyboard.press('Enter'))).toBe(0)
    expect(await press(dialog => dialog.close())).toBe(0)
    const back = new AbortController()
    expect(await press(async () => back.abort(), back.signal)).toBe(0)

    vi.stubEnv('PATH', folder) // without any program that shows file dialogs
    const session = await page.context().newCDPSession(page)
    const paths = [join(files, 'index.html'), join(files, 'first.js')]
    session.on('Page.fileChooserOpened', ({ backendNodeId }) => {
      void session.send('DOM.setFileInputFiles', { backendNodeId, files: paths })
    })
    // Interception must be on before `openFiles` is called. The browser then reports its file
    // dialog as an event, which the listener above answers with the two paths.
    await session.send('Page.enable')
    await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
    const pages = { name: 'Pages', extensions: ['html', 'js'] }
    const chosen = shell.dialogs.openFiles({ multiple: true, filters: [pages] }, window)
    expect(await chosen).toEqual(paths)
    await expect(shell.dialogs.save({ path: '/tmp/x' }, window)).rejects.toThrow('Install zenity or kdialog')
    vi.unstubAllEnvs()
  })

  test('grows back to its smallest size', async () => {
    const session = await page.context().newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    // The width is below the minimum of 1120 and the height above that of 720, so only the width
    // may be corrected.
    await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 700, height: 1000 } })
    await soon(async () => {
      const { bounds } = await session.send('Browser.getWindowForTarget')
      expect([bounds.width, bounds.height]).toEqual([1120, 1000])
    })
  })
})

describe('the application', () => {
  // Closes the page through the protocol, which still lets it object as it could to a person's
  // click. The command may fail because its session ends together with the page.
  const closeByPerson = async (page: Page) => {
    const session = await page.context().newCDPSession(page)
    await session.send('Page.close').catch(() => {})
  }

  test('keeps a window whose closing was refused, and its storage, over a crash and a restart', async () => {
    const data = `life-${randomUUID()}` // a try that failed may still hold its own
    const { shell, window, events, page } = await start(data)
    const asked: string[] = []
    const ended: string[] = []
    // While this is true the listener refuses each close. It is switched off only at the end, when
    // the window shall really go.
    let keep = true
    window.on('close', event => {
      asked.push('close')
      if (keep) event.preventDefault()
    })
    window.on('closed', () => ended.push('closed'))
    shell.app.on('window-all-closed', () => ended.push('all closed'))

    await page.evaluate(() => {
      localStorage.setItem('kept', 'yes')
      location.replace('#/stage/7')
    })
    await page.click('body')
    window.holdsClose(true)
    // A reload also leaves the page, but must not count as closing, so nothing may have been
    // asked. The click after it is needed again because the browser forgets on a load that
    // somebody touched the page.
    await page.reload()
    expect(asked).toEqual([])
    await page.click('body')
    await closeByPerson(page)
    await soon(() => expect(asked).toEqual(['close']))
    expect(await page.evaluate(() => location.hash)).toBe('#/stage/7')

    // Nobody touched the page since it loaded, so the browser closes it without asking.
    window.holdsClose(false)
    await closeByPerson(page)
    await soon(() => expect(asked).toHaveLength(2))
    const again = await personAt(window, data)
    expect(await again.evaluate(() => location.hash)).toBe('#/stage/7')

    // The browser writes down what pages keep some seconds later. Other tests may have made this one wait, or not.
    const storage = join(folder, data, 'browser', 'Default', 'Local Storage', 'leveldb')
    await soon(() =>
      expect(readdirSync(storage).some(name => readFileSync(join(storage, name)).includes('kept'))).toBe(
        true,
      ),
    )
    const [browser] = await shell.system.processes()
    // SIGKILL gives the browser no chance to write anything more, which is why the stored value
    // had to be found on disk first.
    process.kill(browser?.pid ?? 0, 'SIGKILL')
    await soon(() => expect(events.some(({ type }) => type === 'gone')).toBe(true))
    const third = await personAt(window, data)
    expect(await third.evaluate(() => location.hash + localStorage.getItem('kept'))).toBe('#/stage/7yes')
    // The crash neither asked the listener again nor reported the window as closed: the two
    // entries come from the two attempts to close it.
    expect([asked.length, ended]).toEqual([2, []])

    keep = false
    await closeByPerson(third)
    await soon(() => expect(ended).toEqual(['closed', 'all closed']))
    expect(shell.windows.all()).toEqual([])
    await quit(shell)
  })

  test('leaves a crashed page as it is until it is loaded again', async () => {
    // The bridge script throws as soon as it runs. The window still opens and its page loads, and
    // the failure arrives as an event.
    const { shell, window, events, page } = await start('crash', null, 'throw new TypeError("No bridge.")')
    expect(events).toMatchObject([{ type: 'bridge-error', error: new TypeError('No bridge.') }])
    page.goto('chrome://crash').catch(() => {})
    await soon(() => expect(events.at(-1)).toEqual({ type: 'gone', reason: 'crashed', code: 11 }))
    // The window still counts as one of the shell's although its page is dead, and a capture
    // yields zero bytes instead of an error.
    expect([window.isAlive(), shell.windows.all().length, (await window.capture()).length]).toEqual([
      false,
      1,
      0,
    ])
    await quit(shell)
  })

  test('loads the page from a development server, under the same rules', async () => {
    // Every path but `/` gets an empty script, so the `first.js` that the site asks for loads
    // without doing anything.
    const server = createServer((request, response) => {
      response.setHeader('content-type', request.url === '/' ? 'text/html' : 'text/javascript')
      response.end(request.url === '/' ? site : '')
    })
    await new Promise<void>(resolve => void server.listen(0, '127.0.0.1', resolve))
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
    const { shell, window, page } = await start('dev', address)
    shell.bridge.handle('large', () => 'x'.repeat(200_000))
    expect(page.url()).toBe(address)
    // The length is taken in the page, so the long text crosses the bridge but not Playwright's
    // connection.
    expect(await page.evaluate(async () => ((await plovin.ask('large')) as string).length)).toBe(200_000)
    expect(await page.evaluate(() => open('https://example.com/new'))).toBeNull()

    // Work in flight makes the browser ask before it closes the page, but not when the application ends.
    await page.click('body')
    window.holdsClose(true)
    await quit(shell)
    server.close()
  })
})
