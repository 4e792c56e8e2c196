/*
 * Checks which program `openAddress` starts on macOS, depending on the user's usual browser. Shell
 * scripts in a temporary folder take the places of the browser, `osascript` and `open`, and each
 * run appends a line to one log. The tests read that log, so both the question and the program
 * that then got the address show, in order.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Browser } from './browser/browser'
import { createSystem } from './system'

/** A Mac whose user's applications take addresses as given, and whose `open` gives them to any running instance. */
function mac(usual: string) {
  const home = mkdtempSync(join(tmpdir(), 'mac-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const program = (name: string, text: string) => {
    const file = join(home, name)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 })
    return file
  }
  const log = join(home, 'log')
  const browser = program('Chrome.app/Contents/MacOS/Chrome', `echo "its usual instance $1" >> "${log}"`)
  // `$5` is the address, after `-l JavaScript -e` and the script. The printed path decides the
  // case: `browser` lies inside `Chrome.app` but not inside `Firefox.app`, which needn't exist.
  program('osascript', `echo "$5" >> "${log}"; echo "${home}/${usual}"`)
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  // `osascript` is started by its bare name, so `home` has to come first in the search.
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const system = createSystem({
    browser: {} as Browser,
    browserProgram: () => browser,
    testMode: true,
    openCommand: program('open', `echo "any instance $1" >> "${log}"`),
    launchEnv: process.env as Record<string, string>,
    anyWindow: () => null,
    onReport: () => {},
  })
  return { system, log: () => readFileSync(log, 'utf8').trim().split('\n') }
}

test('an address doesn’t come back to the browser’s instance that draws the window', async () => {
  const { system, log } = mac('Chrome.app')
  await system.openAddress('https://example.com/docs')
  // The question carries only scheme and host; `/docs` goes to the browser alone.
  expect(log()).toEqual(['https://example.com', 'its usual instance https://example.com/docs'])
  await system.openAddress('https://example.com/sign-in?code=4711', { secret: true })
  // A file's path is handed over instead, which keeps `code=4711` out of the command line.
  expect(log().at(-1)).toMatch(/^its usual instance \/.*continue\.html$/)
})

test('another browser gets its addresses as always', async () => {
  const { system, log } = mac('Firefox.app')
  await system.openAddress('https://example.com/docs')
  await system.openAddress('mailto:ana@example.com')
  // A `mailto:` address has no host, so its question names a fixed mailbox.
  expect(log()).toEqual([
    'https://example.com',
    'any instance https://example.com/docs',
    'mailto:nobody@example.com',
    'any instance mailto:ana@example.com',
  ])
})
