/*
 * Opens pages of a local server through `browserCheck` and tells three outcomes apart: a page that
 * loads or fails, a browser that can't be had, marked `tooling`, and no Playwright at all, which
 * gives null.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { remember } from '../../core/process'
import { testBrowser } from '../../integrations/for-tests'
import { browserCheck } from './browser-check'

/**
 * Null stands for a Chrome that isn't downloaded.
 */
function checker(executable?: string | null) {
  const browser = testBrowser(executable)
  const lines: string[] = []
  const check = (url: string) =>
    browserCheck(url, browser.env, new AbortController().signal, line => lines.push(line))
  return { ...browser, lines, check }
}

test('a page is opened in a browser, or says why it isn’t', async () => {
  // The home page answers 200 and other paths 500. The title holds an entity, which the browser
  // must have decoded.
  const server = createServer(({ url }, response) =>
    response.writeHead(url === '/' ? 200 : 500).end('<title>Shop &amp; more</title>'),
  )
  onTestFinished(() => void server.close())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { check, lines, remove } = checker()
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  expect(await check(address)).toEqual({ title: 'Shop & more', error: null, ms: expect.any(Number) })
  expect(lines.at(-1)).toMatch(/is ready\.$/)
  expect(await check(`${address}broken`)).toMatchObject({ error: 'it answers 500 Internal Server Error' })

  // From here on the value is redacted. Nothing listens on port 1, and the browser's message may
  // repeat the address.
  remember('bypass', 'secret-of-the-address')
  const refused = await check('http://127.0.0.1:1/?bypass=secret-of-the-address')
  expect(refused).toMatchObject({ title: null, error: expect.stringContaining('ERR_') })
  // The session had opened before the page failed, so the page is to blame.
  expect(refused).not.toHaveProperty('tooling')
  expect(refused!.error).not.toContain('secret-of-the-address')

  remove('playwright-mcp')
  expect(await check('http://127.0.0.1:1/')).toBeNull()
})

test('a browser that can’t be had is no fault of the page', async () => {
  const { check, plan, calls } = checker()
  // Both starts fail before there is a session, hence `tooling`.
  plan('playwright-mcp --headless', { stderr: "error: unknown option '--isolated'\n", code: 1 }, { code: 1 })
  expect(await check('http://127.0.0.1:1/')).toMatchObject({
    error: "error: unknown option '--isolated'",
    tooling: true,
  })
  expect(await check('http://127.0.0.1:1/')).toMatchObject({ tooling: true })
  // Two failed checks share one such call, while a single check without Chrome makes two.
  expect(calls().filter(({ call }) => call.endsWith('--no-remove'))).toHaveLength(1)

  const without = checker(null)
  expect(await without.check('http://127.0.0.1:1/')).toMatchObject({
    error: 'Chrome for Testing isn’t downloaded for this Playwright version. Install it again.',
    tooling: true,
  })
  expect(without.calls().filter(({ call }) => call.endsWith('--no-remove'))).toHaveLength(2)
})
