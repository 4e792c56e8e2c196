/*
 * Writes, reads and removes sealed files in a real temporary folder, with a key store that only
 * imitates sealing. The tests share that folder, the `available` flag and the sign-ins that the
 * module holds in memory, so they run in order. Whoever sets `available` to false must set it back
 * to true, because the next test counts on it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { Shell } from '../shell/types'
import { OS } from './platform'
import { keepSignIn, keepsSecrets, readSealedFile, removeSealedFile, writeSealedFile } from './sealed-file'
import { setShell } from './shell'

const folder = mkdtempSync(join(tmpdir(), 'sealed-'))
afterAll(() => rmSync(folder, { recursive: true }))

let available = true
const keyStore = {
  available: async () => available,
  // Base64 makes the sealed bytes differ from the plain text, so a test can tell that a value
  // never reached the disk as it is. The prefix lets `open` recognise what was sealed here.
  seal: async (text: string) => Buffer.from(`sealed ${Buffer.from(text).toString('base64')}`),
  open: async (sealed: Uint8Array) => {
    const [, text] = /^sealed (.+)$/.exec(Buffer.from(sealed).toString()) ?? []
    // Bytes without the prefix leave `text` undefined and are refused. `openSealedFile` turns that
    // refusal into "nothing there", not into a failure.
    if (!available || !text) throw new Error('not ours')
    return Buffer.from(text, 'base64').toString()
  },
}
setShell({ app: { path: () => folder }, keyStore } as unknown as Shell)

const NAME = 'stage08/prj_1.env.bin'
const file = join(folder, NAME)

test('keeps a value sealed, for its owner alone, until it is removed', async () => {
  expect(await readSealedFile(NAME)).toBeUndefined()
  for (const token of ['first', 'second']) {
    expect(await writeSealedFile(NAME, { token })).toEqual({ ok: true, data: null })
  }
  expect(await readSealedFile(NAME)).toEqual({ token: 'second' })
  expect(readFileSync(file, 'utf8')).not.toContain('second')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  // The replacing must leave no temporary file beside the real one.
  expect(readdirSync(join(folder, 'stage08'))).toEqual(['prj_1.env.bin'])
  removeSealedFile(NAME)
  // Removing twice is on purpose: a file that is already gone is no error.
  removeSealedFile(NAME)
  expect(existsSync(file)).toBe(false)
})

test('without a key store nothing is read, written or lost', async () => {
  await writeSealedFile(NAME, 'kept')
  available = false
  const message = `Encrypted storage (${OS.keychain}) is unavailable.`
  // Undefined here doesn't mean that the file is gone. `readSealedFile` drops the failure that
  // `openSealedFile` gives while the key store is away, and the old value is back at the end.
  expect(await readSealedFile(NAME)).toBeUndefined()
  expect(await writeSealedFile(NAME, 'new')).toMatchObject({ ok: false, error: { message } })
  available = true
  expect(await readSealedFile(NAME)).toBe('kept')
})

test('without a key store a sign-in holds until the application quits, and reaches no file', async () => {
  available = false
  // A missing key store alone counts as success for a sign-in: the value is held in memory, where
  // the next read finds it.
  expect(await keepSignIn('sign-in.bin', { token: 'ours' })).toEqual({ ok: true, data: null })
  expect(await readSealedFile('sign-in.bin')).toEqual({ token: 'ours' })
  expect(existsSync(join(folder, 'sign-in.bin'))).toBe(false)
  removeSealedFile('sign-in.bin')
  expect(await readSealedFile('sign-in.bin')).toBeUndefined()

  await keepSignIn('unlocked-later.bin', 'ours')
  expect([await keepsSecrets(), existsSync(join(folder, 'unlocked-later.bin'))]).toEqual([false, false])
  available = true
  // This call does more than answer. It seals the sign-in that was waiting in memory and writes
  // its file, which the next line finds.
  expect(await keepsSecrets()).toBe(true)
  expect(readFileSync(join(folder, 'unlocked-later.bin'), 'utf8')).toMatch(/^sealed /)
  expect(await readSealedFile('unlocked-later.bin')).toBe('ours')

  // Something stands in the file's way, as a full disk would.
  mkdirSync(join(folder, 'unwritten.bin', 'taken'), { recursive: true })
  // A folder that isn't empty has the file's name, so the write fails although the key store is
  // there. That gives `save_failed`, which `keepSignIn` passes on, yet it still holds the value in
  // memory.
  expect((await keepSignIn('unwritten.bin', 'ours')).ok).toBe(false)
  expect([await keepsSecrets(), await readSealedFile('unwritten.bin')]).toEqual([false, 'ours'])
  rmSync(join(folder, 'unwritten.bin'), { recursive: true })
  expect(await keepsSecrets()).toBe(true)

  available = false
  await keepSignIn('sign-in.bin', 'old')
  available = true
  // Writing the new sign-in must also drop the old one from memory. Reads look there first, and
  // would answer "old" otherwise.
  await keepSignIn('sign-in.bin', 'new')
  expect(readFileSync(join(folder, 'sign-in.bin'), 'utf8')).toMatch(/^sealed /)
  expect(await readSealedFile('sign-in.bin')).toBe('new')
})

test('a damaged or foreign file reads as nothing and stays', async () => {
  // The folder `stage08` is there only because earlier tests have written into it.
  writeFileSync(file, 'damaged')
  expect(await readSealedFile(NAME)).toBeUndefined()
  expect(readFileSync(file, 'utf8')).toBe('damaged')
})

test('no name leads out of the user-data folder, and a failed save says so', async () => {
  // With a folder named sealed-x, this is "../sealed-x-outside.bin": its path begins like the
  // folder's, but lies beside it. The check for the folder plus a separator refuses it.
  const outside = `../${folder.split('/').at(-1)}-outside.bin`
  expect(await writeSealedFile(outside, 1)).toMatchObject({ ok: false, error: { code: 'save_failed' } })
  expect(existsSync(join(folder, outside))).toBe(false)
  // A plain file stands where a folder is needed, so making the folder fails, and the error comes
  // back as a value.
  writeFileSync(join(folder, 'taken'), '')
  expect(await writeSealedFile('taken/file.bin', 1)).toMatchObject({
    ok: false,
    error: { code: 'save_failed' },
  })
})
