/*
 * Starts the embedded services on a temporary folder behind a fake shell, and checks what the user
 * meets: a sign-in that works, or a warning that names the damaged file. Files are laid into the
 * folder before the start, so damage is found as it would be at a real launch. Failures go either
 * to a callback of the test or to the default, which warns and quits once the application is
 * ready.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { config } from './core/config'
import { fakeShell } from './core/for-tests/fake-shell'
import { setShell } from './core/shell'
import { embedServices } from './embedded-services'
import { registerAuthHandlers } from './session'

/**
 * `env` replaces the process's environment, so a test mode set there doesn't switch the services
 * off. Without `failed`, undefined is passed on and the default handler applies.
 */
async function application(
  env: Record<string, string>,
  files: Record<string, string> = {},
  failed?: () => void,
) {
  const folder = mkdtempSync(join(tmpdir(), 'embedded-'))
  mkdirSync(join(folder, 'services'))
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, 'services', name), text)
  const shell = fakeShell(folder)
  setShell(shell)
  await embedServices(env, failed)
  // Quitting comes first, since the services close on `will-quit` and their files lie in the
  // folder.
  onTestFinished(() => {
    shell.app.quit()
    rmSync(folder, { recursive: true, force: true })
  })
  return shell
}

test('a blank address leaves the embedded services in charge, from the first sign-in to a forgotten password', async () => {
  const shell = await application({
    PLOVIN_FIREBASE_IDENTITY_URL: ' ',
    PLOVIN_DOCS_URL: 'https://docs.example/',
  })
  registerAuthHandlers()
  const mine = { email: 'ines@example.com', password: 'correct horse', remember: false }
  expect(await shell.ask('auth:sign-in-password', mine)).toMatchObject({ ok: true })
  const reset = () => shell.ask('auth:password-reset', mine.email)
  const { openAddress } = shell.system
  // The services look `openAddress` up at each call, so replacing it after the start still takes
  // effect.
  shell.system.openAddress = () => Promise.reject(new Error('There is no browser.'))
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await reset()).toMatchObject({ error: { message: expect.stringMatching(/^No browser could be/) } })
  logged.mockRestore()
  shell.system.openAddress = openAddress
  expect(await reset()).toMatchObject({ ok: true, message: expect.stringContaining('in your browser') })
  expect(shell.done).toEqual([expect.stringContaining('/account/password/')])
  expect(config().docsUrl).toBe('https://docs.example/')
})

test('a version that is new leaves data that it can’t open to the one before, and asks nobody', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const failed = vi.fn()
  const shell = await application({}, { 'data.db': 'damaged '.repeat(1000) }, failed)
  // Polled, because `embedServices` returns before it is known whether the data opens.
  await expect.poll(() => failed.mock.calls).toEqual([[expect.stringContaining('not a database')]])
  shell.emit('ready')
  expect(shell.warnings).toEqual([])
})

test.each([
  ['keys.json', /keys\.json is damaged\. Put it back from a backup/],
  ['data.db', /not a database.*\n\nYour data lies in .*services\./],
])('a damaged %s is named to the user, who could only guess at the sign-in', async (name, reason) => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const shell = await application({}, { [name]: 'damaged '.repeat(1000) })
  shell.emit('ready')
  // The warning is awaited before the application quits, so the end comes some time after `ready`.
  await expect.poll(() => shell.ended).toBe(true)
  expect(shell.warnings).toEqual([expect.objectContaining({ detail: expect.stringMatching(reason) })])
  logged.mockRestore()
})
