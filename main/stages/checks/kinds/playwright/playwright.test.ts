/*
 * Runs the check for UI tests on small products with the real Playwright and compares the outcomes
 * it answers. Most tests write specs into a product, run the check in that product's context and
 * match status, summary and findings; one hands a made-up report straight to the functions that
 * read reports. Environment variables steer the product's config, so one config serves most cases.
 * Where a test runs the check several times, the order counts, since files changed for one run
 * stay changed for the next.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../../../../../scripts/browser.mjs'
import { freePort } from '../../../../../test/deploy-host'
import type { FindingRecord } from '../../../common/records'
import type { CheckContext, CheckState } from '../../definition'
import { NO_DOWNLOADS, testContext, testProduct } from '../../for-tests'
import { newRow } from '../../rows'
import { testedByCommand } from '../../run/context'
import { unitTests } from '../unit-tests'
import { playwright } from './check'
import { findingsOf, passedIn } from './report'

/**
 * `maxFailures: 1` would end a run at its first failure, so tests that expect results after a
 * failure also show that the check lifts this limit. Variables arrive as text: RETRIES '1' becomes
 * 1, and REUSE is true for whatever text isn't empty.
 */
const CONFIG = {
  'package.json': { type: 'module' },
  'playwright.config.js': `
    const { BROWSER, SERVER, PORT, REUSE, RETRIES } = process.env
    export default {
      maxFailures: 1,
      retries: Number(RETRIES ?? 0),
      use: { launchOptions: BROWSER ? { executablePath: BROWSER } : {} },
      webServer: SERVER && { command: SERVER, url: 'http://127.0.0.1:' + PORT, reuseExistingServer: !!REUSE },
    }`,
}

/** The product's Playwright is this project's own and drives the installed browser. It downloads none. */
async function product(files: Record<string, string>, more: Partial<CheckContext> & { env?: object } = {}) {
  // The test's own files come last, so they can replace the config or package.json.
  const root = testProduct({ ...CONFIG, ...files }, { tools: ['playwright'] })
  // The browsers path lies inside the product, so Playwright doesn't find browsers installed
  // elsewhere and depends on BROWSER. `more.env` comes last: a key set to undefined there takes a
  // default away.
  const env = {
    PATH: process.env.PATH,
    HOME: root,
    BROWSER: findBrowser() ?? undefined,
    PLAYWRIGHT_BROWSERS_PATH: join(root, 'browsers'),
    ...NO_DOWNLOADS,
    ...more.env,
  }
  const { env: _, ...rest } = more
  return { root, ...(await testContext(root, { shellEnv: env, ...rest })) }
}

const spec = (...tests: string[]) =>
  [`import { test, expect } from 'playwright/test'`, ...tests, ''].join('\n')
const PASSES = `test('opens', async ({ page }) => { await page.setContent('<h1>Shop</h1>') })`

const missing = (summary: string) => ({
  hasLooked: false,
  status: 'needs_review',
  summary,
  findings: [{ title: 'No Playwright tests', rule: 'plovin.missing.playwright' }],
})

test('each scenario that doesn’t pass is a finding', async () => {
  const { root, context } = await product(
    {
      'tests/shop.spec.js': spec(
        PASSES,
        `test.describe('cart', () => {`,
        `  test('adds up', async ({ page }) => {`,
        `    await page.setContent('<b>1</b>')`,
        `    await expect(page.locator('b')).toHaveText('2', { timeout: 100 })`,
        `  })`,
        `})`,
        `test('at last', async ({}, { retry }) => expect(retry).toBe(1))`,
        `test.skip('later', async () => {})`,
      ),
    },
    { env: { RETRIES: '1' } },
  )
  const outcome = await playwright.run(context)
  expect(outcome).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '1 failed, 1 flaky of 4 scenarios',
    findings: [
      {
        severity: 'low',
        title: 'tests/shop.spec.js › at last passed on retry',
        rule: 'playwright.flaky',
        file: 'tests/shop.spec.js',
        line: 9,
      },
      {
        severity: 'high',
        title: 'cart › adds up failed',
        rule: 'playwright.failed',
        line: 6,
        fixHint: expect.stringMatching(/^Error: expect\(locator\)\.toHaveText\(expected\) failed\n/),
      },
    ],
    config: { tool: expect.stringMatching(/^Playwright \d/), files: ['playwright.config.js'] },
  })
  // Scenarios are counted from the tests in the report, the other numbers come from its stats: 1 +
  // 1 + 1 + 1 = 4.
  expect(outcome.output?.stats?.map(({ label, value }) => `${label} ${value}`)).toEqual([
    'Scenarios 4',
    'Passed 1',
    'Failed 1',
    'Flaky 1',
    'Skipped 1',
  ])
  for (const { path } of outcome.output?.files ?? []) expect(existsSync(join(root, path)), path).toBe(true)

  // The check's own report of before is still there.
  writeFileSync(join(root, 'playwright.config.js'), 'export default {')
  // The broken config keeps Playwright from writing a report. If the check didn't delete the old
  // one before each attempt, it would read "1 failed, 1 flaky" again.
  expect(await playwright.run(context)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    summary: 'Playwright couldn’t run',
    findings: [{ rule: 'playwright', snippet: expect.stringContaining('SyntaxError') }],
  })
})

test('with several projects, a finding names its own', async () => {
  // The first attempt has no error, so the message must come from the first attempt that has one.
  // Its colour codes must not reach the finding.
  const failed = (projectName: string, error?: object) => ({
    status: 'unexpected' as const,
    projectName,
    results: [{}, { error: { message: '\u001b[31mError: no\u001b[39m cart', ...error } }],
  })
  const tests = [failed('desktop'), failed('phone', { location: { file: '/shop/e2e/steps.js', line: 7 } })]
  const specs = [{ title: 'opens', file: 'cart.spec.ts', line: 3, tests }]
  // Files in the report are relative to `rootDir`: cart.spec.ts becomes /shop/e2e/cart.spec.ts,
  // and e2e/cart.spec.ts seen from /shop. An error's own location, as the phone's, goes before
  // that of the test.
  const report = {
    suites: [{ title: 'cart.spec.ts', specs }],
    errors: [],
    config: { rootDir: '/shop/e2e' },
  }
  const mended = { title: 'cart.spec.ts › opens [phone] failed' }
  expect(passedIn(report)(mended)).toBe(false)
  const passes = { ...tests[1]!, status: 'expected' as const }
  // Now the phone passes while the desktop still fails, which is enough for a finding that names
  // the phone.
  const suites = [{ ...report.suites[0]!, specs: [{ ...specs[0]!, tests: [tests[0]!, passes] }] }]
  expect(passedIn({ ...report, suites })(mended)).toBe(true)
  // The test had failed when there was one project.
  const before = { title: 'cart.spec.ts › opens failed' }
  // A title without a project only counts as passed when the test passes in all of its projects;
  // here it is one of two.
  expect(passedIn({ ...report, suites })(before)).toBe(false)
  const all = [
    { ...suites[0]!, specs: [{ ...specs[0]!, tests: [passes, { ...passes, projectName: 'desktop' }] }] },
  ]
  expect(passedIn({ ...report, suites: all })(before)).toBe(true)
  expect(await findingsOf(report, '/shop', () => true)).toMatchObject([
    {
      title: 'cart.spec.ts › opens [desktop] failed',
      file: 'e2e/cart.spec.ts',
      line: 3,
      fixHint: 'Error: no cart',
    },
    { title: 'cart.spec.ts › opens [phone] failed', file: 'e2e/steps.js', line: 7 },
  ])
})

test('green is only what ran, to its end', async () => {
  // Null stands for a product without the Playwright command, an empty list for a spec file
  // without tests. With `test.only`, the run is refused before a test starts, hence 0 scenarios
  // and one error. The SIGINT goes to the parent of the test's process, which is Playwright's
  // runner, so the run doesn't come to its end.
  const cases: [tests: string[] | null, outcome: object][] = [
    [
      [PASSES, `test.skip('later', () => {})`],
      { hasLooked: true, status: 'passed', summary: '1 scenario passed, 1 skipped', findings: [] },
    ],
    [[`test.skip('later', () => {})`], missing('Playwright ran no test')],
    [
      [`test.only('one', () => {})`, `test('other', () => expect(1).toBe(2))`],
      {
        hasLooked: false,
        status: 'failed',
        summary: '1 high of 0 scenarios',
        findings: [{ rule: 'playwright.error', title: expect.stringContaining('.only'), line: 2 }],
      },
    ],
    [
      [`test('one', () => {})`, `test('other', () => process.kill(process.ppid, 'SIGINT'))`],
      { hasLooked: false, status: 'failed' },
    ],
    [[], missing('Playwright found no tests')],
    [null, missing('No Playwright tests in the repository')],
  ]
  // At the same time: each of them takes seconds to start.
  const outcomes = cases.map(async ([tests]) => {
    const { root, context } = await product({ 'tests/a.spec.js': spec(...(tests ?? [])) })
    if (!tests) rmSync(join(root, 'node_modules/.bin/playwright'))
    return playwright.run(context)
  })
  expect(await Promise.all(outcomes)).toMatchObject(cases.map(([, outcome]) => outcome))
})

test('a missing browser is downloaded once, and is never the product’s fault', async () => {
  // The test that failed for want of a browser gets no finding of its own, as it would blame the
  // product.
  const noBrowser = {
    hasLooked: false,
    status: 'failed',
    summary: 'The browser for the UI tests isn’t installed',
    findings: [{ rule: 'plovin.setup.playwright.browser' }],
  }
  // `installing` is shell text for the install command. "touch installed; exit" leaves a marker
  // and ends with code 0, so the check tries again; "exit 1" must not lead to another attempt.
  const cases: [installing: string, mayDownload: boolean, outcome: object, calls: string[]][] = [
    ['exit 1', false, noBrowser, ['test --reporter=list,json']],
    ['exit 1', true, noBrowser, ['test --reporter=list,json', 'install chromium']],
    [
      'touch installed; exit',
      true,
      { status: 'passed', summary: '2 scenarios passed' },
      ['test --reporter=list,json', 'install chromium', 'test --reporter=list,json'],
    ],
  ]
  const attempts = cases.map(async ([installing, mayDownload]) => {
    // Undefined takes the variable away that forbids downloads, and BROWSER too, so that
    // Playwright looks for its own browser and finds none.
    const env = {
      BROWSER: undefined,
      ...(mayDownload && { PLAYWRIGHT_SKIP_BROWSER_DOWNLOAD: undefined }),
    }
    // The second test needs no browser and passes at once. The summary of 2 scenarios shows that
    // the second attempt runs everything and replaces the first.
    const { root, context } = await product(
      { 'tests/a.spec.js': spec(PASSES, `test('without', () => {})`) },
      { env },
    )
    // This "install" is a stand-in: the real one would load hundreds of megabytes.
    rmSync(join(root, 'node_modules/.bin/playwright'))
    // The old file has to go first, because `mode` only applies to a file that is newly created.
    // The script notes its first two arguments, and sets BROWSER once the marker exists, which
    // makes the second attempt work.
    writeFileSync(
      join(root, 'node_modules/.bin/playwright'),
      `#!/bin/sh
echo "$1 $2" >>calls
if [ "$1" = install ]; then ${installing}; fi
[ -e installed ] && export BROWSER='${findBrowser()}'
exec node node_modules/playwright/cli.js "$@"\n`,
      { mode: 0o755 },
    )
    const outcome = await playwright.run(context)
    // The request for the version runs alongside the first attempt, so its line has no fixed place
    // and is left out.
    return { outcome, calls: readFileSync(join(root, 'calls'), 'utf8').match(/^(?!--version).+/gm) }
  })
  expect(await Promise.all(attempts)).toMatchObject(cases.map(([, , outcome, calls]) => ({ outcome, calls })))
})

test('what the test command has run on this code doesn’t run again', async () => {
  const { context } = await product({
    'package.json': JSON.stringify({ type: 'module', scripts: { test: 'playwright test' } }),
    'tests/a.spec.js': spec(`test('opens', () => {})`),
  })
  // The row is built from a real run of the unit tests, so its config is what that check records
  // itself.
  const { status, config } = await unitTests.run(context)
  const row = { ...newRow(unitTests, { repo: null, agentName: '' }), status, config, code: 'now' }
  const summaryAfter = async (checks: CheckState[], code: string) => {
    const tested = testedByCommand({ checks }, code)
    return (await playwright.run({ ...context, testedByCommand: async () => tested })).summary
  }
  // Only this call finds a row for the same code with nothing against it. The others each change
  // one thing (the code, a dismissed finding about a missing browser, the recorded settings), and
  // the UI tests run again.
  expect(await summaryAfter([row], 'now')).toBe('The test command runs them: see Unit tests')
  const noBrowser = { resolution: 'dismissed', rule: 'plovin.setup.browser' } as FindingRecord
  expect(await summaryAfter([row], 'later')).toBe('1 scenario passed')
  expect(await summaryAfter([{ ...row, findings: [noBrowser] }], 'now')).toBe('1 scenario passed')
  const onlySome = { ...config, settings: [] }
  expect(await summaryAfter([{ ...row, config: onlySome }], 'now')).toBe('1 scenario passed')
})

test('the app that the tests start is this code’s, and ends with them', async () => {
  const port = await freePort()
  const server = `node -e "require('http').createServer((_, a) => a.end()).listen(${port}, '127.0.0.1')"`
  const stop = new AbortController()
  const { root, context } = await product(
    { 'tests/a.spec.js': spec(`test('hangs', () => new Promise(() => {}))`) },
    { env: { SERVER: server, PORT: String(port) }, signal: stop.signal },
  )
  // Not awaited yet: the test hangs, which keeps the app up until the signal stops the run.
  const running = playwright.run(context)
  const answers = () =>
    fetch(`http://127.0.0.1:${port}`).then(
      ({ ok }) => ok,
      () => false,
    )
  // Stopping before the app answers would prove nothing, as the port would be silent afterwards
  // anyway.
  await expect.poll(answers).toBe(true)
  stop.abort()
  expect(await running).not.toMatchObject({ status: 'passed' })
  expect(await answers()).toBe(false)

  // This server holds the port through all the runs below, and the new spec passes by itself, so
  // only the port can be the reason for a failure.
  const other = createServer((_, answer) => answer.end()).listen(port, '127.0.0.1')
  onTestFinished(() => void other.close())
  writeFileSync(join(root, 'tests/a.spec.js'), spec(`test('opens', () => {})`))
  // With a list of servers, the report names none, so the address has to be found in the config's
  // text. This case must come last, since it overwrites the config.
  const several = `export default { webServer: [{ command: 'exit 1', url: 'http://127.0.0.1:${port}', reuseExistingServer: true }] }`
  // Without REUSE, Playwright itself complains about the port. With '1' it quietly tests the other
  // server, and the check adds the error. All three must end in the same finding.
  for (const REUSE of [undefined, '1', 'one of several']) {
    if (REUSE?.includes('several')) writeFileSync(join(root, 'playwright.config.js'), several)
    // The earlier context can't serve again, as its signal is aborted.
    const again = await testContext(root, { shellEnv: { ...context.shellEnv, REUSE } })
    expect(await playwright.run(again.context), `Reused: ${REUSE}`).toMatchObject({
      hasLooked: false,
      status: 'failed',
      findings: [{ rule: 'plovin.setup.playwright.port' }],
    })
  }
})
