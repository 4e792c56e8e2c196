/*
 * Drives a real browser against a small shop served by the test helpers, and checks what the
 * validation browser reports and what it leaves behind. The first tests walk scenarios and
 * sign-ins through one open browser, so their steps build on each other. The later ones end the
 * browser in rough ways or keep it from starting, then look for remaining processes and files in
 * the temporary folder that the helpers provide.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { listProcesses } from '../../../core/process'
import { ensureBrowser } from '../../../integrations'
import type { ValidationStep } from '../records'
import { BrowserMissing, BrowserRefused } from './browser'
import { ANA, testShop, testValidationBrowser } from './for-tests'

const goto = (path: string): ValidationStep => ({ action: 'goto', path })
const click = (text: string): ValidationStep => ({ action: 'click', text })
const shows = (text: string): ValidationStep => ({ action: 'expect_text', text })
/**
 * Placed after a goto, this step takes over judging the status. A 404 on /pricing fails step 1
 * when a text check follows, but passes when the next step expects 404.
 */
const answers = (status: number): ValidationStep => ({ action: 'expect_status', status })

/** What a scenario ends with: null when it passes. */
const SCENARIOS: [steps: ValidationStep[], error: string | null][] = [
  [[goto('/'), answers(200), shows('welcome to  the shop')], null],
  // From the browser's own store.
  [[goto('/'), answers(200)], null],
  [[goto('/pricing'), shows('Pricing')], 'Step 1, goto /pricing: /pricing answered 404 Not Found'],
  [[goto('/pricing'), answers(200)], 'Step 2, expect_status 200 on /pricing: it answered 404'],
  [[goto('/pricing'), answers(404), shows('Pricing')], null],
  [[goto('/empty'), shows('Tickets')], 'Step 2, expect_text “Tickets” on /empty: not on the page'],
  [[goto('/empty'), shows('heading')], 'Step 2, expect_text “heading” on /empty: not on the page'],
  [[goto('/empty'), shows('contact')], 'Step 2, expect_text “contact” on /empty: not on the page'],
  [[goto('/'), click('Our team')], 'Step 2, click “Our team”: /gone answered 404 Not Found'],
  [[goto('/'), click('about'), shows('Nothing')], null],
  [[goto('/help'), click('Pay')], 'Step 2, click “Pay” on /help: nothing with that text'],
  [[goto('/cart'), click('Pay'), shows('Thank you')], null],
  [[goto('/slow'), click('Start'), shows('Done at last')], null],
  [[goto('/news'), click('Read more'), shows('Thank you')], null],
  [[goto('/ask'), click('Delete'), shows('Deleted')], null],
  [[goto('/unpaid'), shows('unpaid'), shows('ticket'), shows('for Ana, Ben')], null],
  [[goto('/sold-out'), click('Buy')], 'Step 2, click “Buy” on /sold-out: it’s disabled'],
  [[goto('/unpaid'), shows('Paid')], 'Step 2, expect_text “Paid” on /unpaid: not on the page'],
  [[goto('/unpaid'), shows('3 tickets')], expect.stringContaining('not on the page')],
  // What one page has left behind is in no other's way.
  [[goto('/upload'), click('Choose'), shows('Choose')], null],
  [[goto('/advert'), click('Go on'), shows('Nothing')], null],
  [[goto('/loop'), answers(200)], expect.stringContaining('Step 1, goto /loop: net::ERR_TOO_MANY_REDIRECTS')],
  [[goto('/shut'), click('Pay')], 'Step 2, click “Pay”: the page didn’t load'],
  [[goto('/paid'), shows('Thank you')], null],
  [[goto('/tickets.csv'), answers(200)], null],
  [[goto('/tickets.csv'), shows('Thank you')], expect.stringContaining('not on the page')],
  [[goto('/\\evil.example/login')], expect.stringMatching(/^Step 1, goto .*: it leads away from 127/)],
  [[answers(200)], 'Step 1, expect_status before any page was opened'],
]

test('a scenario passes only on the page that it means', async () => {
  const { shop, asked } = await testShop()
  const { browser, lines } = testValidationBrowser(shop)
  expect(await browser.open()).toMatch(/^Playwright \d/)
  // The rows share one browser and run in order, as some of them depend on what earlier pages have
  // left: a stored page, an open dialog or a further tab.
  for (const [steps, error] of SCENARIOS) {
    const attempt = await browser.attempt('S-01', steps)
    // A soft check lets the remaining rows run after a mismatch, and the steps as its message tell
    // which row it was. toEqual also accepts the matchers that some rows use in place of a text.
    expect.soft(attempt.error, JSON.stringify(steps)).toEqual(error)
    expect(attempt.ok).toBe(attempt.error === null)
  }
  expect(asked.some(({ isKnown }) => isKnown)).toBe(true)

  // The page opens but answers 200, so only the status check fails. The screenshot is still taken,
  // because an attempt pictures its last page whether or not a step has failed.
  const { calls, screenshot } = await browser.attempt('S-02', [goto('/paid'), answers(500)])
  expect(calls.map(({ tool, ok }) => [tool, ok])).toEqual([
    ['browser_navigate', true],
    ['http_get', false],
    ['browser_take_screenshot', true],
  ])
  expect(lines.at(-2)).toBe(`error: GET ${shop}/paid → 200`)
  // A PNG file begins with a byte that is no letter, followed by these three letters.
  expect(Buffer.from(screenshot!).toString('latin1', 1, 4)).toBe('PNG')
})

const GREETING = 'Hello Ana, known here and in this tab'

test('the test account signs in, and visitors know nothing of it', async () => {
  const { shop, typed, asked } = await testShop()
  const { browser, lines, env } = testValidationBrowser(shop)
  await browser.open()
  // No language is planned, so the product is asked for its own. This marks the running server as
  // outdated, and it starts again before the next sign-in, which is when the language takes
  // effect.
  expect(await browser.useLocale(null)).toEqual({ locale: 'pt-BR', from: 'app' })
  const entry = { path: '/', click: 'Sign in' }
  // Without an account the answer comes at once, before the browser is touched.
  expect(await browser.signIn(entry)).toBe('No test account.')
  await browser.useAccount({ ...ANA, password: 'wrong "one"' })
  expect(await browser.signIn(entry)).toMatch(/^127.* didn’t accept the test account: Nobody has password\.$/)

  // The password differs from the one before, so the server has to start again with the new
  // account.
  await browser.useAccount(ANA)
  // Emptied in place, since the shop goes on writing to this same array. What the failed sign-in
  // typed would otherwise precede the three entries expected below.
  typed.length = 0
  expect(await browser.signIn({ ...entry, path: '/\\evil.example/login' })).toMatch(/it leads away from/)
  expect(await browser.signIn(entry)).toBeNull()
  const { username: user, password } = ANA
  // The order shows the path through the forms: first the user name alone, then both, then the
  // consent.
  expect(typed).toEqual([{ user }, { user, password }, { allow: '1' }])
  expect(asked.at(-1)!.language).toMatch(/^pt-BR/)

  const walk = async (who: 'user' | 'visitor', ...steps: ValidationStep[]) => {
    // The session has to be chosen before the attempt, because a switch holds until the next one.
    await browser.as(who)
    return (await browser.attempt('S-01', steps)).error
  }
  // A visitor without the session sees a page that works.
  expect(await walk('visitor', goto('/account'), answers(200))).toBeNull()
  expect(await walk('user', goto('/account'), answers(200))).toContain('it answered 500')
  expect(await walk('visitor', goto('/expired'), answers(200))).toBeNull()
  expect(await walk('user', goto('/expired'), answers(200))).toContain('it asks the user to sign in again')
  expect(await walk('visitor', goto('/'), shows(GREETING))).toContain('not on the page')
  // The user's name stands in this text, and the server hides it there.
  expect(await walk('user', goto('/'), shows(GREETING), shows('Welcome to the shop'))).toBeNull()
  expect(await walk('user', goto('/'), click('Sign out'), answers(200))).toBeNull()
  // The walk before this one signed out. Switching to the user again has to bring the session
  // back, or the greeting would be missing.
  expect(await walk('user', goto('/orders'), answers(200), goto('/'), shows(GREETING))).toBeNull()

  // The browser hasn't been disposed of yet, so its folder still exists and can be looked into.
  const folder = readdirSync(env.TMPDIR!).find(name => name.startsWith('plovin-validation-'))!
  expect(readdirSync(join(env.TMPDIR!, folder))).not.toContain('plovin-secrets.env')
  // The log names the password's placeholder, which proves that the step was logged, while the
  // value itself must not appear.
  expect(lines.join()).toContain('PLOVIN_TEST_PASSWORD')
  expect(lines.join()).not.toContain(password)
})

test('a sign-in takes what forms do, and says where it can’t go on', async () => {
  const { shop } = await testShop()
  const { host } = new URL(shop)
  const { browser } = testValidationBrowser(shop)
  await browser.useAccount(ANA)
  await browser.open()
  // No click is given, so the path alone says where signing in begins.
  const signIn = (path: string) => browser.signIn({ path, click: null })
  expect(await signIn('/code')).toBe(
    `${host} asks for a verification code: use a test account without two-step verification.`,
  )
  expect(await signIn('/empty')).toBe(
    `Signing in stopped at ${host}/empty: no sign-in form, consent or way back to ${host}.`,
  )
  expect(await signIn('/members')).toBeNull()
})

type Given = ReturnType<typeof testValidationBrowser>

/** The list of processes leaves accents out of their names. */
const running = async ({ folder }: Given) =>
  (await listProcesses()).filter(({ command }) => command.includes(folder.split(' ').at(-1)!))

/** What is left of browsers, their servers and their folders. */
const left = async (given: Given) => [
  ...readdirSync(given.env.TMPDIR!),
  ...(await running(given)).map(({ command }) => command),
]

async function killServer(given: Given) {
  // Only processes whose command mentions this test's folder are searched, so servers of other
  // tests are spared.
  const server = (await running(given)).find(({ command }) => command.includes('cli.js mcp'))
  // SIGKILL can't be caught, so the server has no chance to tidy up after itself.
  process.kill(server!.pid, 'SIGKILL')
}

test.each<[how: string, end: (given: Given) => unknown, error: string]>([
  ['it is canceled', ({ cancel }) => cancel(), 'Canceled.'],
  ['its server is killed', killServer, 'Playwright MCP stopped by itself.'],
])('an attempt fails for good when %s, and nothing is left', async (_, end, error) => {
  const { shop, asked } = await testShop()
  const given = testValidationBrowser(shop)
  await given.browser.open()
  // Not awaited, since the browser has to be ended while the page is still loading.
  const attempt = given.browser.attempt('S-01', [goto('/endless'), answers(200)])
  // The expectation is attached before the end comes. Otherwise the attempt could reject while
  // nothing handles it, and the test run would report an unhandled rejection.
  const outcome = expect(attempt).rejects.toThrow(error)
  // Once the shop has been asked for the page, the attempt is surely under way.
  await vi.waitFor(() => expect(asked.map(({ path }) => path)).toContain('/endless'))
  await end(given)
  await outcome
  const started = performance.now()
  await given.browser.dispose()
  expect(performance.now() - started).toBeLessThan(20_000)
  // Processes may need a moment to disappear, so the check is repeated until the list is empty.
  await vi.waitFor(async () => expect(await left(given)).toEqual([]))
})

test('an application that was killed leaves no browser, and its folder goes with the next one', async () => {
  const { shop } = await testShop()
  const given = testValidationBrowser(shop)
  await ensureBrowser(given.bin, given.env)
  const fixture = JSON.stringify(join(import.meta.dirname, 'killed.fixture.ts'))
  // JSON.stringify turns the path into a valid string literal, also when it contains backslashes
  // or quotes. Vite loads the fixture because it is TypeScript.
  const script = `await (await import('vite')).runnerImport(${fixture})`
  // Code given with -e resolves its imports from the working directory, so this folder is where
  // the search for vite begins.
  const earlier = spawn(process.execPath, ['--input-type=module', '-e', script], {
    cwd: import.meta.dirname,
    env: { ...given.env, BASE: shop },
    stdio: 'inherit',
  })
  // A process ended by a signal has no exit code, hence null. Any other end means that the fixture
  // failed before it was killed.
  expect(await once(earlier, 'exit')).toEqual([null, 'SIGKILL'])
  // Only processes are checked here, as the folder may remain until the next browser opens.
  await vi.waitFor(async () => expect(await running(given)).toEqual([]))
  await given.browser.open()
  await given.browser.dispose()
  expect(await left(given)).toEqual([])
})

test('a server that can’t be used says what to do, and nothing is left', async () => {
  const refused = testValidationBrowser('http://127.0.0.1:1')
  await ensureBrowser(refused.bin, refused.env)
  // Makes the command fail as a server does that doesn't know an option. The text it prints has to
  // turn up inside the brackets of the message.
  refused.plan('playwright-mcp --headless', { stderr: "error: unknown option '--isolated'\n", code: 1 })
  await expect(refused.browser.open()).rejects.toThrow(
    new BrowserRefused(
      "Playwright MCP refused to start (error: unknown option '--isolated'). Check its version in Integrations → Playwright.",
    ),
  )
  expect(await left(refused)).toEqual([])
  // With the command gone, opening fails at the lookup, before anything is started.
  refused.remove('playwright-mcp')
  // Keeps the error itself, so that both its class and its message can be checked. If opening
  // succeeded, a text would arrive here and fail the class check.
  const missing = await refused.browser.open().catch(error => error)
  expect(missing).toBeInstanceOf(BrowserMissing)
  expect(missing.message).toMatch(
    /^Playwright isn’t installed on this .*: install it in Integrations → Playwright\.$/,
  )
})

test('a browser that can’t be had says what to do, and nothing is left', async () => {
  // Here the server's command is found but the browser is missing, so the error passes through
  // explainError, which adds the pointer to Integrations.
  const without = testValidationBrowser('http://127.0.0.1:1', null)
  await expect(without.browser.open()).rejects.toThrow(
    /^Chrome for Testing isn’t downloaded .* See Integrations → Playwright\.$/,
  )
  expect(await left(without)).toEqual([])
})
