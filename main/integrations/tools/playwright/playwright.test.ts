/*
 * Checks the Playwright adapter from finding a browser to clicking on a page, together with the
 * helpers it is built on. The first three tests get an environment from `testBrowser`, in which
 * `plan` and `set` decide how the programs answer and `calls` tells what was run. They follow the
 * order that the adapter needs: detect, install a browser, detect again, then drive it. The other
 * tests pass plain text to the functions that explain failures, thin out progress, find elements
 * in a snapshot and build arguments.
 */
import { expect, test } from 'vitest'
import { testBrowser, testContext } from '../../for-tests'
import { playwright } from './adapter'
import { ensureBrowser, installFailure, progressFilter } from './download'
import { clickArgs, dotenvValue, explainBrowserError } from './server'
import { refFor } from './snapshot'

test('gets a browser and drives it through a page', async () => {
  const { env, folder } = testBrowser()
  const without = await playwright.detect(env)
  // The program is ready, yet counts as signed out, because no browser is there.
  expect(without).toMatchObject({ state: 'ready', auth: { state: 'signed_out' } })
  expect(without.signInModes).toEqual([
    { mode: 'chrome_for_testing', label: expect.stringMatching(/^Install Chrome for Testing \d/) },
  ])
  expect(await playwright.verify!(without, env)).toMatchObject({ ok: false, latencyMs: 0 })

  const { context, lines } = testContext(env)
  expect(await playwright.signIn('chrome_for_testing', without, context, () => {})).toEqual({
    ok: true,
    message: 'Chrome for Testing installed.',
  })
  // A status is a snapshot, so only a new `detect` shows the browser just installed.
  const status = await playwright.detect(env)
  expect(status.auth.detail).toContain(folder)
  const probe = await playwright.probe(status, context)
  expect(probe).toMatchObject({
    ok: true,
    reply: 'Page Title: Plovin Arbenza',
    message: expect.stringMatching(
      /^Rendered a test page in Chrome for Testing \S+ \(headless\) in \d+\.\d s$/,
    ),
  })
  // The context has also gathered the installer's output, so only the last seven lines belong to
  // the probe. Their order matters: the click needs the reference that the snapshot gives.
  expect(lines().slice(-7)).toEqual([
    expect.stringMatching(/^initialize → /),
    expect.stringMatching(/^tools\/list → \d+ tools$/),
    expect.stringMatching(/^browser_navigate → “Plovin Arbenza” in /),
    expect.stringMatching(/^browser_snapshot → “Check” is e\d+$/),
    'browser_click → ok',
    'browser_take_screenshot → ok',
    'browser_close → ok',
  ])
})

test('says what the server itself says when it refuses to start', async () => {
  const { env, bin, plan } = testBrowser()
  // Without a browser `verify` returns before it starts the server, and the planned answers would
  // never be used.
  await ensureBrowser(bin, env)
  const status = await playwright.detect(env)
  // The first start fails with a reason and the second without one, which gives the general
  // message.
  plan(
    'playwright-mcp --headless',
    { stderr: "x\nerror: unknown option '--isolated'\n", code: 1 },
    { code: 1 },
  )
  const verify = async () => (await playwright.verify!(status, env)).message
  expect(await verify()).toBe("Playwright MCP 0.0.86: error: unknown option '--isolated'")
  expect(await verify()).toBe('Playwright MCP 0.0.86: Playwright MCP failed to start.')
})

test('two who need a browser at once share the download; one who gives up leaves it to the other', async () => {
  const { env, bin, calls, plan, set } = testBrowser()
  // Holds the download open, so that the second caller arrives while it runs.
  set('playwright-mcp', { downloads: false })
  const stop = new AbortController()
  const lines: string[] = []
  const needed = ensureBrowser(bin, env, { onLine: line => lines.push(line) })
  // Cancels at its first line, which `ensureBrowser` sends before it waits. This covers a signal
  // that is already aborted when the waiting begins.
  const given = ensureBrowser(bin, env, { signal: stop.signal, onLine: () => stop.abort() })
  expect(await given).toEqual({ ok: false, message: 'Canceled.' })
  set('playwright-mcp', { downloads: true })
  expect(await needed).toMatchObject({ ok: true, channel: 'chrome-for-testing', downloaded: true })
  // Dry runs end with `--dry-run` and so aren't counted: one real installation served both
  // callers.
  expect(calls().filter(({ call }) => call.endsWith('--no-remove'))).toHaveLength(1)
  // A line passes when it reaches a new quarter: 3% is in quarter 0, 26% in 1, 80% in 3 and 100%
  // in 4.
  expect(lines.map(line => /\d+%/.exec(line)?.[0]).filter(Boolean)).toEqual(['3%', '26%', '80%', '100%'])
  expect(await ensureBrowser(bin, env)).toMatchObject({ ok: true, downloaded: false })

  plan(/--no-remove$/, { stderr: 'Error: ENOSPC: no space left on device\n    at write\n', code: 1 })
  // The browser is installed by now, so without `force` this would succeed without running the
  // installer.
  expect(await ensureBrowser(bin, env, { force: true })).toEqual({
    ok: false,
    message: 'Plovin couldn’t download Chrome for Testing: ENOSPC: no space left on device',
  })
})

test('a failed download is explained by its cause', () => {
  const because = (stderr: string) => installFailure({ stderr, stdout: '' })
  // The line after "caused by" wins over the later "Error: later". Without such a line, the last
  // one starting with "Error" would be taken.
  expect(
    because('Downloading x\nError: Failed, caused by\nError: getaddrinfo ENOTFOUND\n at a\nError: later'),
  ).toBe('getaddrinfo ENOTFOUND')
  // The progress line is dropped as noise, and what remains names no cause.
  expect(because('|■■ | 40% of 170 MiB\nFailed to install browsers')).toMatch(
    /^The installer stopped without saying/,
  )
})

test('shows the quarters of a download', () => {
  const shown: string[] = []
  const filter = progressFilter(line => shown.push(line))
  for (const line of ['start', '', '3%', '10%', '|■■■■    | 26%', '27%', '80%']) filter(line)
  // 10% and 27% fall into quarters already shown, and the empty line is dropped. The bar before
  // 26% shrinks to a single space.
  expect(shown).toEqual(['start', '3%', ' 26%', '80%'])
})

/**
 * Holds the awkward forms: doubled spaces, escaped quotes, a quoted entry with a colon in its
 * name, and text that stands only in a child of the clickable element.
 */
const SNAPSHOT = `- heading "Check this" [level=1] [ref=e1]
- text: check
- link "Check  it" [ref=e2]:
  - /url: /contact
- generic [ref=e3]: Imprint
- link "Payments help" [ref=e4]
- paragraph [ref=e5]: "Pay: as you like"
- heading "Prices" [ref=e9]
- link "See all prices" [ref=e10]
- button "Buy \\"Two\\" now" [ref=e6]
- 'link "News: today" [ref=e7] [cursor=pointer]':
  - /url: /news
- generic [ref=e8] [cursor=pointer]:
  - img
  - text: Basket`

// An exact name wins, as with "Check this", but a link beats a heading: "Prices" goes to the link
// "See all prices". Case is ignored. Parts of words ("Payment"), addresses ("Contact") and roles
// ("heading") find nothing.
test.each([
  ['check', 'e2'],
  ['Check this', 'e1'],
  ['imprint', 'e3'],
  ['Pay', null],
  ['Prices', 'e10'],
  ['Payment', null],
  ['Payments help', 'e4'],
  ['buy "two"', 'e6'],
  ['News: today', 'e7'],
  ['Basket', 'e8'],
  ['Contact', null],
  ['heading', null],
])('“%s” is clicked at %s', (text, ref) => expect(refFor(SNAPSHOT, text)).toBe(ref))

test('arguments and messages', () => {
  const click = (...properties: string[]) => [
    {
      name: 'browser_click',
      inputSchema: { properties: Object.fromEntries(properties.map(name => [name, {}])) },
    },
  ]
  expect(clickArgs(click('ref'), 'Go', 'e1')).toEqual({ element: 'Go', ref: 'e1' })
  // When the tool's schema has both properties, the reference goes into `target`.
  expect(clickArgs(click('ref', 'target'), 'Go', 'e1')).toEqual({ element: 'Go', target: 'e1' })
  // The value gets a kind of quote that it doesn't contain: single, then double, then backticks. A
  // line break, or all three kinds at once, gives null.
  expect(['a b', "it's", `it's "x"`, 'a\nb', `'"\``].map(dotenvValue)).toEqual([
    "'a b'",
    `"it's"`,
    '`it\'s "x"`',
    null,
    null,
  ])
  expect(explainBrowserError('### Error\nError: Browser is not installed; expected executable at /x')).toBe(
    'Chrome for Testing isn’t downloaded for this Playwright version. Install it again.',
  )
  // Long messages are cut to 197 characters and an ellipsis, after the heading and the "Error: "
  // prefix are removed.
  expect(explainBrowserError(`### Error\nError: ${'x'.repeat(300)}`)).toBe(`${'x'.repeat(197)}…`)
})
