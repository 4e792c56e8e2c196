import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { config } from './core/config'
import { setShell } from './core/shell'
import { fakeShell } from './core/testing/fake-shell'
import { embedServices } from './embedded-services'
import { registerAuthHandlers } from './session'

async function application(env: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'embedded-'))
  const shell = fakeShell(folder)
  setShell(shell)
  await embedServices(env)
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
  shell.system.openAddress = () => Promise.reject(new Error('There is no browser.'))
  expect(await reset()).toMatchObject({ ok: false, error: { code: 'reset_failed' } })
  shell.system.openAddress = openAddress
  expect(await reset()).toMatchObject({ ok: true })
  expect(shell.done).toEqual([expect.stringContaining('/account/password/')])
  expect(config().docsUrl).toBe('https://docs.example/')
})
