/*
 * Checks which settings files a support person can read through the first of the local settings
 * tools, and what is left out of their content. Each test gets a new temporary folder by way of a
 * fake shell, writes its files there and calls the tool through `read`, which parses the JSON of
 * the first block. Masking is tested on `redactSecrets` directly, without files. The folder and
 * the shell are shared by the whole module, so these tests can't run at the same time.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import type { SupportCall } from '../tool'
import { localSettingsTools, redactSecrets } from './local-settings'

let folder = ''
/**
 * A string is written as it stands, which lets a test make invalid JSON or a file of an exact
 * size. Everything else is written as JSON.
 */
const write = (name: string, content: unknown) =>
  writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content))

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
  // Registered before the test body runs, so the folder is also removed when the test fails.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  setShell(fakeShell(folder))
})

async function read(file?: string) {
  // The call is an empty object, so the tool must get by without its signal and projects. Without
  // `file` it answers with the list. A missing text block makes `JSON.parse('')` throw, which
  // fails the test.
  const [block] = await localSettingsTools()[0]!.run({ file }, {} as SupportCall)
  return JSON.parse(block?.type === 'text' ? block.text : '')
}
const contentOf = async (file: string) => (await read(file)).content

test('only settings without secrets are listed and read', async () => {
  write('checkouts.json', { prj: '/home/ines/shop' })
  write('in-flight-4711.json', [])
  // Some of these are near misses of names that are allowed: no digits, eleven digits, or a
  // capital letter.
  for (const name of [
    'session.bin',
    'in-flight-.json',
    'in-flight-12345678901.json',
    'Workspace.json',
    'mcp-server-endpoint.json',
  ]) {
    write(name, { token: 'secret' })
  }
  // The next two have allowed names but aren't regular files: a folder, and a link whose target
  // exists beside it. The refusal therefore can't come from a dangling link.
  mkdirSync(join(folder, 'workspace.json'))
  write('elsewhere.json', { word: 'secret' })
  symlinkSync('elsewhere.json', join(folder, 'onboarding.json'))
  const { files } = await read()
  expect(files.map((entry: { file: string }) => entry.file)).toEqual([
    'checkouts.json',
    'in-flight-4711.json',
  ])
  expect(await contentOf('checkouts.json')).toEqual({ prj: '/home/ines/shop' })

  // Some of these files exist and others don't, yet all get the same error, so the answer doesn't
  // tell which are there. On a file system that ignores case, "Checkouts.json" would otherwise
  // open the real file.
  for (const name of [
    'session.bin',
    '../checkouts.json',
    'a\\checkouts.json',
    'Checkouts.json',
    'in-flight-.json',
  ]) {
    await expect(read(name)).rejects.toMatchObject({
      code: 'blocked_path',
      message: `${name} isn’t one of the settings files support can read. Call local_settings without file for the list.`,
    })
  }
  for (const name of ['onboarding.json', 'workspace.json']) {
    await expect(read(name)).rejects.toThrow(`${name} isn’t a regular file.`)
  }
  // This name is allowed, so the missing file is reported as such and not as blocked.
  await expect(read('stage06.json')).rejects.toMatchObject({ code: 'not_found' })
})

test('of some files only a part is shown, and of no file what one person has written to another', async () => {
  write('mcp-server.json', { token: 'secret', port: 4711, enabled: true, allowApprovals: false })
  expect(await contentOf('mcp-server.json')).toEqual({ enabled: true, port: 4711, allowApprovals: false })
  const message = { kind: 'team', title: 'Rui', body: 'Between us', open: { type: 'conversation' } }
  const notice = {
    kind: 'pipeline',
    title: 'Stage 01 is in review',
    open: { type: 'route', href: '/pipeline' },
  }
  // Both messages go, whether of kind "team" or "agent", and so does the entry that isn't an
  // object. Only the notice that opens a route stays.
  write('notification-inbox.json', [message, notice, { ...message, kind: 'agent' }, 'Between us'])
  expect(await contentOf('notification-inbox.json')).toEqual([notice])
  // An object in place of the expected list gives an empty list, so the message inside doesn't get
  // out.
  write('notification-inbox.json', { items: [message] })
  expect(await contentOf('notification-inbox.json')).toEqual([])
  write('repositories.json', 'password: Between us')
  expect(await contentOf('repositories.json')).toMatchObject({ invalidJson: true })
})

test('a file that is too large isn’t read', async () => {
  const most = 2 * 1024 * 1024
  // 1,048,575 pairs of two characters and the two quotes make exactly 2,097,152 bytes, which is
  // still read. The second file is one space longer and is refused.
  write('stage06.json', `"${'x '.repeat(most / 2 - 1)}"`)
  expect((await read('stage06.json')).data.content).toMatch(/^x x /)
  write('stage06.json', `"${'x '.repeat(most / 2 - 1)} "`)
  await expect(read('stage06.json')).rejects.toThrow('stage06.json is over 2 MB.')
})

test('texts with the name of a secret are masked, however deep they stand', () => {
  // Wrapped 30 times, to show that a secret doesn't come through unmasked at great depth.
  let nested: unknown = { apiKey: 'deep' }
  for (let level = 0; level < 30; level++) nested = { nested }
  // Under `token` the masking reaches down to `more.text` but spares the date, while under
  // `credentials` only the password is masked and the user stays. `tokenCount` keeps its number,
  // and lists are masked entry by entry.
  const given = {
    githubToken: 'a',
    more: { apiKey: 'b', tokenCount: 3, credentials: { user: 'Ines', Password: 'c' } },
    tokens: ['d', ['e']],
    token: { value: 'f', expiresAt: '2030-01-01', more: { text: 'g' } },
  }
  expect(redactSecrets(given)).toEqual({
    githubToken: '[redacted]',
    more: { apiKey: '[redacted]', tokenCount: 3, credentials: { user: 'Ines', Password: '[redacted]' } },
    tokens: ['[redacted]', ['[redacted]']],
    token: { value: '[redacted]', expiresAt: '2030-01-01', more: { text: '[redacted]' } },
  })
  expect(JSON.stringify(redactSecrets(nested))).not.toContain('deep"')
})
