import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createBrowser } from './browser'
import { findBrowser } from './find'

test('a browser that outlives its windows tells when the user ends it from its menu', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'plovin-browser-'))
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }))
  const ended = vi.fn()
  const browser = createBrowser({
    findProgram: () => findBrowser(null),
    userData,
    headless: true,
    debugPort: null,
    outside: () => {},
    staysWithoutWindow: true,
    activated: () => {},
    ended,
  })
  const look = { width: 1200, height: 800 }
  const closed = vi.fn()
  const page = Object.assign(await browser.open(look), { closed })
  page.close()
  await vi.waitFor(() => expect(closed).toHaveBeenCalledExactlyOnceWith(null))
  await browser.open(look)
  expect(ended).not.toHaveBeenCalled()
  browser.session()?.tell('Browser.close')
  await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce())

  await browser.open(look)
  await browser.close()
  expect(ended).toHaveBeenCalledOnce()
})
