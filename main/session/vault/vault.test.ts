/*
 * Drives the vault from the secrets screen's calls down to the environment of a stage, mostly
 * against test services with a real database. Values go in through `create` and `rotate`, or are
 * sealed by hand and posted when a test needs a secret that `store` hasn't seen. What came of them
 * is read back through `state`, `secretsFor`, `stageEnv` and `redact`. The signed-in user is
 * shared state: after each `signIn` of another person, `resolve` has to settle the workspace
 * before the vault is asked. The tests at the end need no services, since they call sealing and
 * input checks directly.
 */
import { generateKeyPairSync } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { keyIdOf } from '../../../common/node/vault-key-id'
import { initDiagnostics } from '../../core/diagnostics'
import { explainFailure, redact, run } from '../../core/process'
import { shell } from '../../core/shell'
import { createKeyStore } from '../../shell/key-store'
import { must, type TestServices, testServices } from '../for-tests'
import { sessionChanged } from '../id-token'
import { call } from '../service/client'
import { createProject } from '../service/projects'
import { appendRunLogs, getAllRunLogs, startRun } from '../service/runs'
import { resolve } from '../workspace/access'
import { invite, members, setRole } from '../workspace/members'
import { open, seal } from './envelope'
import { readNewSecret, readNewValue } from './input'
import { userKeys } from './secrets'
import { hideVault, secretsFor, stageEnv } from './stage-env'
import { beginAnew, create, remove, rotate, rotateMasterKey, state } from './vault'

const project = async () =>
  must(
    await createProject({
      name: 'Shop',
      premise: 'Sell things',
      source: { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' },
    }),
  )

/**
 * `as const` keeps `scope` a literal, which the input type needs. Tests make a secret of a project
 * by spreading this and overriding `scope` and `projectId`.
 */
const workspaceSecret = (name: string, value: string, stages = [3]) =>
  ({ name, scope: 'workspace', projectId: null, stages, value }) as const

test('on a computer that can’t close its key away, no new secret is kept beside it', async () => {
  await testServices()
  must(await create(workspaceSecret('API_TOKEN', 'from before')))
  // The store is closed only now: `store` asks `whyNotSafe` before it seals, so the first secret
  // couldn't have been made either. Reading needs just the user's key, which is why the old secret
  // stays usable.
  shell().keyStore.available = async () => false
  const now = must(await state())
  expect(now.keyError).toMatch(/^New secrets can’t be kept: /)
  expect(now.secrets).toMatchObject([{ name: 'API_TOKEN', usable: true }])
  expect(await create(workspaceSecret('OTHER', 'a new value'))).toMatchObject({
    ok: false,
    error: { message: now.keyError },
  })
})

test('a stage reads its secrets, and nothing that it prints, logs or sends tells them', async () => {
  const { userData } = await testServices()
  const terminal = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const log = initDiagnostics(join(userData, 'logs'), { hookProcess: false })
  onTestFinished(() => {
    log.stop()
    terminal.mockRestore()
  })
  const shop = await project()
  const token = 'tok_live_51H8x9'
  const lines = [
    '-----BEGIN KEY-----',
    'b3BlbnNzaC1rZXktdjEAAAAABG5v',
    'bmUAAAAEbm9uZQAAAAAAAAABAAAA',
    '-----END KEY-----',
  ]
  // The value ends with a line break, and the stage has to get it unchanged, break included.
  const key = `${lines.join('\n')}\n`
  const started = must(await startRun(shop.id, 1, { trigger: 'user' }))
  const chunk = (text: string) => ({ stream: 'stdout' as const, text, ts: new Date().toISOString() })
  // At this moment no value is hidden, so the token is sent as plain text. Since `getAllRunLogs`
  // must not show it later, redaction has to work on what is read back too, not just on what is
  // appended.
  must(await appendRunLogs(started.id, [chunk(`${token}, before it was a secret`)]))
  must(await create(workspaceSecret('API_TOKEN', 'of the workspace')))
  // Shares its name with the workspace's secret before it. `secretsFor` sorts by `rank`, workspace
  // 0 and project 1, so this value is written last and is the one in `env`.
  must(await create({ ...workspaceSecret('API_TOKEN', token), scope: 'project', projectId: shop.id }))
  must(await create(workspaceSecret('DEPLOY_KEY', key)))
  must(await create(workspaceSecret('OTHER_STAGE', 'not for this one', [4])))

  const env = await stageEnv(shop.id, 3)
  expect(env).toMatchObject({ API_TOKEN: token, DEPLOY_KEY: key, PATH: process.env.PATH })
  expect(env).not.toHaveProperty('OTHER_STAGE')

  // `cat -n` puts a number before each line, so the key never appears in one piece and its lines
  // have to be recognised singly. The token goes to both streams, and exit code 3 gives
  // `explainFailure` a failure with the token in it.
  const script = 'echo "$API_TOKEN"; echo "$DEPLOY_KEY" | cat -n; echo "$API_TOKEN" >&2; exit 3'
  const printed: string[] = []
  const child = await run('/bin/sh', ['-c', script], { env, onShown: (_, text) => printed.push(text) })
  console.warn('[plovin] The tool said', `${token} and ${key}`)
  // Whether anything answers doesn't matter: the request is made for its address, which carries
  // the token and must not reach the log file.
  await fetch(`http://127.0.0.1:9/?q=${token}`).catch(() => {})
  const next = must(await startRun(shop.id, 1, { trigger: 'user', inputs: { params: { note: token } } }))
  // The same key in two more shapes: as JSON, where its line breaks become `\n` escapes, and with
  // each line in a chunk of its own.
  must(await appendRunLogs(started.id, [chunk(JSON.stringify({ key, token })), ...lines.map(chunk)]))
  const stored = must(await getAllRunLogs(started.id))
  log.compact()

  const everything = [
    JSON.stringify([explainFailure(child.stderr), printed, next, stored, terminal.mock.calls, await state()]),
    readFileSync(join(userData, 'logs', 'client.jsonl'), 'utf8'),
  ].join()
  expect(printed).toContain('[redacted API_TOKEN]')
  // The BEGIN and END lines of the key are left out, since they tell nothing secret.
  for (const secret of [token, lines[1]!, lines[2]!]) expect(everything).not.toContain(secret)
})

test('all of it can be hidden before any stage has read it', async () => {
  await testServices()
  const [{ key } = { key: '' }] = must(await userKeys())
  const identity = { name: 'OLD_TOKEN', scope: 'workspace', projectId: null } as const
  // As an earlier start of the application has left it.
  const envelope = seal('kept since last week', key, identity)
  // Posting the envelope directly passes by `store`, which would have called `hide`. So the value
  // is in the vault, but `redact` doesn't know it until `hideVault` has opened it.
  must(await call('POST', '/secrets', { ...identity, stages: [3], envelope }))
  expect(redact('kept since last week')).toBe('kept since last week')
  await hideVault()
  expect(redact('kept since last week')).toBe('[redacted OLD_TOKEN]')
})

/**
 * Has to be called while an admin is signed in, since the invitation comes first. Afterwards Ben
 * is the signed-in user, in the same workspace.
 */
async function withBen(services: TestServices) {
  await services.addPerson('ben@example.com')
  must(await invite('ben@example.com', 'product_builder'))
  await services.signIn('ben@example.com')
  must(await resolve())
}

test('a teammate’s secret is listed but stays closed, and the stage starts without it', async () => {
  const services = await testServices()
  const shop = await project()
  must(await create(workspaceSecret('DB_URL', 'of the workspace')))
  const made = must(
    await create({ ...workspaceSecret('DB_URL', 'of the shop'), scope: 'project', projectId: shop.id }),
  )
  expect(made).toMatchObject({
    canManage: true,
    keyError: null,
    secrets: [{ usable: true }, { usable: true }],
  })
  // `state` takes the envelope off each record, so not even the sealed value gets to the window.
  expect(JSON.stringify(made)).not.toMatch(/ciphertext|of the shop/)

  await withBen(services)
  // `usable` is false, not null: Ben receives the sealed values, but none of his keys matches
  // them.
  expect(must(await state())).toMatchObject({
    canManage: false,
    secrets: [{ usable: false, updatedBy: { name: 'Ines' } }, { usable: false }],
  })
  expect(await remove(made.secrets[0]!.id)).toMatchObject({ error: { code: 'forbidden' } })
  // The name appears once for each secret. The project's secret can't be opened, and the
  // workspace's would not stand in for it even if it could.
  expect(must(await secretsFor(shop.id, 3))).toEqual({ env: {}, unavailable: ['DB_URL', 'DB_URL'] })
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warned.mockRestore())
  expect(await stageEnv(shop.id, 3)).toMatchObject({ PATH: process.env.PATH })
  await services.stop()
  // With the service stopped, listing fails as a whole, and `stageEnv` falls back to the shell's
  // environment. That gives the second warning; the first named the secrets that couldn't be
  // opened.
  expect(await stageEnv(shop.id, 3)).toMatchObject({ PATH: process.env.PATH })
  expect(warned).toHaveBeenCalledTimes(2)
  await services.start()
})

test('in a team, what one admin has typed is there for everybody’s stages', async () => {
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const services = await testServices({ team: { host: '127.0.0.1', port: 0 } })
  const shop = await project()
  // Sealed under a key of her own, it stays with whom it was given to.
  const identity = { name: 'OLD_TOKEN', scope: 'workspace', projectId: null } as const
  // The last key is her own, while `store` seals with the first, which the team shares. Hence the
  // envelope is made by hand here.
  const own = must(await userKeys()).at(-1)!
  const envelope = seal('typed last year', own.key, identity)
  must(await call('POST', '/secrets', { ...identity, stages: [3], envelope }))
  must(await create(workspaceSecret('DB_URL', 'of the workspace')))
  const everything = { DB_URL: 'of the workspace', OLD_TOKEN: 'typed last year' }
  // Both are sealed anew, each with the key that it had. `OLD_TOKEN` therefore remains under her
  // own key, and Ben still goes without it below.
  expect(must(await rotateMasterKey()).rotated).toBe(2)
  expect(must(await secretsFor(shop.id, 3)).env).toEqual(everything)

  await withBen(services)
  expect(must(await secretsFor(shop.id, 3))).toEqual({
    env: { DB_URL: 'of the workspace' },
    unavailable: ['OLD_TOKEN'],
  })
  await services.signIn('ines@example.com')
  must(await resolve())
  const old = must(await state()).secrets.find(({ name }) => name === 'OLD_TOKEN')!
  // A new value passes through `store`, which seals with the first key. This is what turns a
  // personal secret into one that the team's stages can read.
  must(await rotate(old.id, { value: 'typed for all' }))
  await services.signIn('ben@example.com')
  must(await resolve())
  expect(must(await secretsFor(shop.id, 3)).env).toEqual({ ...everything, OLD_TOKEN: 'typed for all' })

  await services.signIn('ines@example.com')
  must(await resolve())
  const ben = must(await members()).find(({ email }) => email.startsWith('ben@'))!
  must(await setRole(ben.id, 'reviewer'))
  await services.signIn('ben@example.com')
  must(await resolve())
  // Null means that it can't be told: either the user has no keys, or the sealed values arrive
  // empty.
  expect(must(await state()).secrets.map(({ usable }) => usable)).toEqual([null, null])
})

test('a value changes, and everything is sealed anew: when asked, and by itself after 90 days', async () => {
  const { db } = await testServices()
  expect(must(await rotateMasterKey()).rotated).toBe(0)
  const { secrets } = must(await create(workspaceSecret('API_TOKEN', 'first value')))
  const id = secrets[0]!.id
  // Reads the row itself, because `state` leaves the envelope out. It takes the first row, so it
  // relies on there being one secret.
  const envelope = async () => {
    const row = await db
      .selectFrom('secrets')
      .select(['envelope', 'key_rotated_at'])
      .executeTakeFirstOrThrow()
    return { ...JSON.parse(row.envelope), at: row.key_rotated_at }
  }
  const first = await envelope()
  expect(must(await rotate(id, { value: 'second value', stages: [3, 5] })).secrets[0]?.stages).toEqual([3, 5])
  expect(must(await secretsFor('', 5)).env).toEqual({ API_TOKEN: 'second value' })
  expect(await rotate('sec_none', { value: 'third value' })).toMatchObject({
    error: { code: 'not_found', message: 'Secret not found.' },
  })

  expect(must(await rotateMasterKey()).rotated).toBe(1)
  const second = await envelope()
  expect(second.wrappedKey).not.toBe(first.wrappedKey)
  // Looking at the list seals anew only what is older than 90 days, and this was sealed a moment
  // ago.
  must(await state())
  expect(await envelope()).toEqual(second)
  // Makes the sealing older than 90 days. `freshlySealed` then rewraps and lists again, so the
  // very answer of `state` already has the new date.
  await db.updateTable('secrets').set({ key_rotated_at: '2020-01-01T00:00:00.000Z' }).execute()
  expect(must(await state()).secrets[0]?.keyRotatedAt).not.toMatch(/^2020/)
  expect((await envelope()).wrappedKey).not.toBe(second.wrappedKey)
  expect(must(await secretsFor('', 5)).env).toEqual({ API_TOKEN: 'second value' })

  // The name is bound into the envelope, so a renamed row no longer opens. `rewrap` gives up
  // altogether, `secretsFor` reports the name as unavailable, and `remove` still works since it
  // opens nothing.
  await db.updateTable('secrets').set({ name: 'MOVED' }).execute()
  expect(await rotateMasterKey()).toMatchObject({ error: { code: 'decrypt_failed' } })
  expect(must(await secretsFor('', 5)).unavailable).toEqual(['MOVED'])
  expect(must(await remove(id)).secrets).toEqual([])
})

test('a setting that is kept as a secret garbles no text', async () => {
  await testServices()
  must(await create(workspaceSecret('APP_ENV', 'production')))
  expect(must(await secretsFor('', 3)).env).toEqual({ APP_ENV: 'production' })
  // `create` has passed this value to `hide`, yet an ordinary word like this must not be replaced
  // in all texts.
  expect(redact('Ready for production')).toBe('Ready for production')
})

test('a key inside a file of settings is hidden wherever it turns up, and the settings stay readable', async () => {
  await testServices()
  const { privateKey } = generateKeyPairSync('rsa', {
    modulusLength: 1024,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
  const settings = {
    type: 'service_account',
    private_key_id: '8f14e45fceea167a5a36dedd4bea2543a1b2c3d4',
    private_key: privateKey,
    auth_provider_x509_cert_url: 'https://auth.example.com/oauth2/v1/certs/SharedProviders',
  }
  must(await create(workspaceSecret('ACCOUNT', JSON.stringify(settings, null, 2))))
  // Takes the full lines of the key, 64 characters without a blank. The BEGIN and END lines
  // contain blanks, and a shorter last line is skipped.
  const lines = privateKey.split('\n').filter(line => /^\S{64}$/.test(line))
  for (const secret of [settings.private_key_id, ...lines]) {
    expect(redact(`Uses ${secret}.`)).toBe('Uses [redacted ACCOUNT].')
  }
  // What remains after both secret fields are taken out. It was part of the hidden value as well,
  // but must come through `redact` unchanged.
  const { private_key, private_key_id, ...ordinary } = settings
  const document = JSON.stringify(ordinary, null, 2)
  expect(redact(document)).toBe(document)
})

test('without the key, secrets are listed and none is made', async () => {
  await testServices()
  must(await create(workspaceSecret('API_TOKEN', 'first value')))
  sessionChanged()
  // Taken before the stub replaces it; otherwise the stub would call itself for the requests that
  // it lets through.
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (url: string, init: RequestInit) =>
    url.includes('litellm') ? Promise.reject(new Error('away')) : fetch(url, init),
  )
  onTestFinished(() => void vi.unstubAllGlobals())
  expect(must(await state())).toMatchObject({
    secrets: [{ usable: null }],
    keyError: expect.stringMatching(/^This \w+ can’t read your Plovin Platform key: Couldn’t reach/),
  })
  expect(await create(workspaceSecret('MORE', 'second value'))).toMatchObject({
    error: { code: 'key_unavailable' },
  })
})

test('a value that changes on another computer while everything is sealed anew stays', async () => {
  await testServices()
  const { secrets } = must(await create(workspaceSecret('API_TOKEN', 'first value')))
  const send = fetch
  // Steps in when `rewrap` has already sealed the first value and is about to send it. The new
  // value is stored first, so the late request, with the old `rotatedAt`, must not overwrite it.
  // The mock is restored before `rotate`, whose own requests then go straight out.
  const onItsWay = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (String(url).endsWith('/rewrap')) {
      onItsWay.mockRestore()
      must(await rotate(secrets[0]!.id, { value: 'second value' }))
    }
    return send(url, init)
  })
  must(await rotateMasterKey())
  expect(must(await secretsFor('', 3)).env).toEqual({ API_TOKEN: 'second value' })
})

/** The system's key store, with a key of its own, or locked. */
function keyStoreOf(key: Buffer | null) {
  const read = async () => {
    if (!key) throw new Error('The store is locked.')
    return key
  }
  return createKeyStore({ read, write: async () => {} })
}

test('a locked key store can be unlocked; after a reset of it the user begins anew, and nothing is thrown away', async () => {
  const first = Buffer.alloc(32, 1)
  let keyStore = keyStoreOf(first)
  // Passed as a function, so that a restart picks up whichever store `restartWith` has assigned.
  const services = await testServices({ keyStore: () => keyStore })
  must(await create(workspaceSecret('API_TOKEN', 'first value')))
  const restartWith = async (key: Buffer | null) => {
    keyStore = keyStoreOf(key)
    await services.stop()
    await services.start()
    await services.signIn('ines@example.com')
    // Connections from before the restart fail once.
    return vi.waitFor(async () => {
      const now = must(await state())
      expect(now.keyError ?? '').not.toContain('Couldn’t reach')
      return now
    })
  }

  const locked = await restartWith(null)
  expect(locked.keyError).toMatch(/Unlock it and try again\. Where there is none, install one/)
  expect(locked).not.toHaveProperty('keyLost')
  // While the store is locked, the key may still be readable later, so no new one is made. The
  // reason is the part of `keyError` after `key: `.
  expect(await beginAnew()).toMatchObject({ error: { message: locked.keyError?.split('key: ')[1] } })

  // This store answers, but with other bytes, so what was sealed under the first can't be opened:
  // the key counts as lost, and unlocking is not suggested.
  const reset = await restartWith(Buffer.alloc(32, 2))
  expect(reset).toMatchObject({ keyLost: true, keyError: expect.not.stringContaining('Unlock') })
  expect(must(await beginAnew())).toMatchObject({ keyError: null, secrets: [{ usable: false }] })
  must(await rotate(reset.secrets[0]!.id, { value: 'second value' }))
  // With a key that works, beginning anew changes nothing: the second value still opens, and there
  // is still just one file of a former key.
  must(await beginAnew())
  expect(must(await secretsFor('', 3)).env).toEqual({ API_TOKEN: 'second value' })

  const kept = readdirSync(services.data).filter(file => file.startsWith('gateway-key-until-'))
  expect(kept).toHaveLength(1)
  const old = JSON.parse(readFileSync(join(services.data, kept[0]!), 'utf8'))
  expect(await keyStoreOf(first).open(Buffer.from(old.sealed, 'base64'))).toMatch(/^[0-9a-f]{64}$/)
})

test('an envelope opens with its own key, under its own name, and unchanged', () => {
  const identity = { name: 'API_TOKEN', scope: 'project', projectId: 'prj_1' } as const
  const sealed = seal('größer als 8', 'my key', identity)
  expect(open(sealed, 'my key', identity)).toBe('größer als 8')
  expect(sealed.keyId).toBe(keyIdOf('my key'))
  expect(sealed.keyId).toHaveLength(16)
  const again = seal('größer als 8', 'my key', identity)
  // Equal input gives a different envelope each time, so nobody can tell from two of them that the
  // values are the same.
  for (const field of ['salt', 'iv', 'ciphertext', 'wrapIv', 'wrappedKey'] as const) {
    expect(again[field]).not.toBe(sealed[field])
  }
  expect(() => open(sealed, 'other key', identity)).toThrow()
  expect(() => open(sealed, 'my key', { ...identity, name: 'OTHER' })).toThrow()
  expect(() => open(sealed, 'my key', { ...identity, projectId: 'prj_2' })).toThrow()
  expect(() => open({ ...sealed, tag: sealed.tag.slice(0, 8) }, 'my key', identity)).toThrow()
  // The cast gets a format number past the type that the type forbids; it is refused with a
  // message of its own.
  expect(() => open({ ...sealed, v: 2 as 1 }, 'my key', identity)).toThrow('Unknown envelope format.')
})

/**
 * Valid input at the lower limit of 8 characters. Each case below spoils one aspect of it, so the
 * message can be due to that alone.
 */
const good = { ...workspaceSecret('API_TOKEN', '12345678'), projectId: 'prj_1' }

// Limits by example: `1234567` with two line breaks is 9 characters long, but the breaks at the
// end don't count. `ü` takes 2 bytes in UTF-8, so 16,385 of them make 32,770, just over 32 KB
// (32,768).
test.each([
  ['a name of one letter', { name: 'A' }, /^Use an environment variable name/],
  ['a small letter', { name: 'a_B' }, /^Use an environment variable name/],
  ['the path', { name: 'PATH' }, 'PATH is reserved for the stage environment.'],
  ['a setting of git', { name: 'GIT_TOKEN' }, 'GIT_TOKEN is reserved for the stage environment.'],
  ['no project', { scope: 'project', projectId: '' }, 'Choose the project.'],
  ['no stage that exists', { stages: [0, 11, 2.5] }, 'Choose the stages that read it.'],
  ['nothing but blanks', { value: '         ' }, 'Enter the value.'],
  [
    'a short value',
    { value: '1234567\n\n' },
    'A secret needs at least 8 characters, so it can be redacted from logs.',
  ],
  ['a long value', { value: 'ü'.repeat(16_385) }, 'A secret can have up to 32 KB.'],
])('%s is refused', (_, change, message) => {
  expect(readNewSecret({ ...good, ...change } as typeof good)).toMatchObject({
    error: { code: 'validation_failed', message: expect.stringMatching(message) },
  })
})

test('what is accepted is kept in order', () => {
  // `GITHUB_TOKEN` passes although `GIT_TOKEN` is reserved, and 16,384 times `ü` is exactly 32,768
  // bytes. Of the stages, duplicates and impossible numbers are dropped and the rest sorted,
  // leaving 1 and 3. The project is dropped too, as the scope is the workspace.
  const input = { ...good, name: ' GITHUB_TOKEN ', stages: [3, 3, 0, 11, 2.5, 1], value: 'ü'.repeat(16_384) }
  expect(must(readNewSecret(input))).toMatchObject({ name: 'GITHUB_TOKEN', projectId: null, stages: [1, 3] })
  // For a new value, stages may be left out, but an empty list is refused.
  expect(must(readNewValue({ value: '12345678' })).stages).toBeUndefined()
  expect(readNewValue({ value: '12345678', stages: [] })).toMatchObject({ ok: false })
})
