/*
 * Checks which profile folder a program gets, and what freeProfile() writes into the settings
 * there before a start. No browser runs: paths, a small script and Node's own binary serve as
 * programs.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { freeProfile, profileFolder } from './command'

test.runIf(process.platform === 'linux')('a browser from a snap gets a profile where it may write', () => {
  const folder = mkdtempSync(join(tmpdir(), 'snap-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // As the package "chromium-browser" of Ubuntu has it.
  const script = join(folder, 'chromium-browser')
  writeFileSync(
    script,
    '#!/bin/sh\nif ! [ -x /snap/bin/chromium ]; then exit 1; fi\nexec /snap/bin/chromium "$@"\n',
  )
  const profileOf = (program: string) => profileFolder('/home/ana/.config/Plovin', program, '/home/ana')
  const own = expect.stringMatching(/^\/home\/ana\/snap\/chromium\/common\/plovin-arbenza-\w{16}$/)
  // The first program need not exist: where its size can't be read, the name comes from the path
  // alone. The script is under 10,000 bytes, so its text is searched, and /snap/bin/chromium in it
  // gives chromium.
  expect([profileOf('/snap/bin/chromium'), profileOf(script)]).toEqual([own, own])
  expect(profileOf(process.execPath)).toBe('/home/ana/.config/Plovin/browser')
})

test('the browser keeps nothing that is typed, and the rest of its settings stays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'profile-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const own = join(folder, 'browser', 'Default')
  const settings = join(own, 'Preferences')
  const nothing = { credentials_enable_service: false, autofill: { profile_enabled: false } }
  mkdirSync(own, { recursive: true })
  // The second text is cut off and can't be parsed, so it counts as empty settings, and its zoom
  // is lost.
  for (const before of ['{"zoom":2,"profile":{"name":"Ana"}}', '{"zoom":2,"prof']) {
    writeFileSync(settings, before)
    await freeProfile(folder, process.execPath)
    expect(JSON.parse(readFileSync(settings, 'utf8'))).toMatchObject(
      before.endsWith('}') ? { ...nothing, zoom: 2, profile: { name: 'Ana' } } : nothing,
    )
  }
})
