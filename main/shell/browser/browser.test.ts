/*
 * Runs a real browser and checks how it reports a failed start, closed windows and its own end.
 * browserOf() gives each browser a user data folder of its own and, by default, the program that
 * findBrowser() finds; with `says`, a shell script that prints and fails takes its place. Since
 * staysWithoutWindow is set, closing the last page leaves the browser running, and `ended` tells
 * when it goes.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createBrowser } from './browser'
import { findBrowser } from './find'

const size = { width: 1200, height: 800 }

interface Program {
  /** All that the program does: it prints this and fails. */
  says?: string
  findProgram?(): string
}

function browserOf(headless: boolean, { says, findProgram = () => findBrowser(null) }: Program = {}) {
  const userData = mkdtempSync(join(tmpdir(), 'plovin-browser-'))
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }))
  const ended = vi.fn()
  const failing = join(userData, 'chromium')
  // The text stands between single quotes in the script, so it must hold none itself.
  if (says) writeFileSync(failing, `#!/bin/sh\necho '${says}' >&2\nexit 1\n`, { mode: 0o755 })
  const browser = createBrowser({
    findProgram: () => (says ? failing : findProgram()),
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
  const closed = 'The display :4711 can’t be opened.'
  await expect(browserOf(false).browser.open(size)).rejects.toThrow(closed)
  const complaints = 'The platform failed to initialize.  Exiting.\nFailed to connect to the bus'
  await expect(browserOf(false, { says: complaints }).browser.open(size)).rejects.toThrow(closed)
})

test('a browser that outlives its windows tells when the user ends it from its menu', async () => {
  const { browser, ended } = browserOf(true)
  const closed = vi.fn()
  const page = Object.assign(await browser.open(size), { closed })
  page.close()
  await vi.waitFor(() => expect(closed).toHaveBeenCalledExactlyOnceWith(null))
  await browser.open(size)
  expect(ended).not.toHaveBeenCalled()
  // Told directly, the command leaves isLeaving false, so exit code 0 with a known version counts
  // as the user's doing. close() sets isLeaving first, which is why the next browser's end adds no
  // call.
  browser.session()?.tell('Browser.close')
  await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce())

  await browser.open(size)
  await browser.close()
  expect(ended).toHaveBeenCalledOnce()
})

test('a browser that was away for a moment, as during its update, opens the next window', async () => {
  const program = findBrowser(null)
  const findProgram = vi.fn(() => program)
  const { browser } = browserOf(true, { findProgram })
  findProgram.mockImplementationOnce(() => {
    throw new Error('There is no browser.')
  })
  await expect(browser.open(size)).rejects.toThrow('There is no browser.')
  // The failed start has set `starting` back to null by now; otherwise this call would await the
  // same rejection again.
  await browser.open(size)
  await browser.close()
})
