import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createBrowser } from './browser'
import { findBrowser } from './find'

const look = { width: 1200, height: 800 }

function browserOf(headless: boolean) {
  const userData = mkdtempSync(join(tmpdir(), 'plovin-browser-'))
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }))
  const ended = vi.fn()
  const browser = createBrowser({
    findProgram: () => findBrowser(null),
    userData,
    headless,
    debugPort: null,
    outside: () => {},
    staysWithoutWindow: true,
    activated: () => {},
    ended,
  })
  return { browser, ended }
}

test.runIf(process.platform === 'linux')('a display that doesn’t let us in is named', async () => {
  vi.stubEnv('DISPLAY', ':4711')
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  await expect(browserOf(false).browser.open(look)).rejects.toThrow('The display :4711 can’t be opened.')
})

test('a browser that outlives its windows tells when the user ends it from its menu', async () => {
  const { browser, ended } = browserOf(true)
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
