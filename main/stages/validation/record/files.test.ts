/*
 * Checks what the stage keeps in files on this computer: which typed accounts are accepted, how
 * the account is sealed, and how waivers are stored. The tests share one temporary folder through
 * the fake shell and compare what the functions return with what lies on disk. Their order
 * matters: the last cases write straight into the stage09 folder, which the earlier ones have
 * filled.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { OS } from '../../../core/platform'
import { setShell } from '../../../core/shell'
import { parseAccount, readAccount, writeAccount } from './account'
import { setWaiver, waiversOf } from './waivers-file'

const folder = mkdtempSync(join(tmpdir(), 'validation '))
const shell = fakeShell(folder)
beforeAll(() => setShell(shell))
afterAll(() => rmSync(folder, { recursive: true }))

const UNQUOTABLE = `A value with ', " and \` together can’t go to the browser’s secrets file: use another password for the test account.`

// The lengths are one over their limits: 201 for 200, and 501 for 500. Single and double quotes
// together still pass, as backticks can enclose them. The last row has no double quote and is
// refused all the same: inside double quotes, dotenv would turn its backslash and n into a line
// break.
test.each<[unknown, unknown]>([
  [
    { username: ' ana@shop.test ', password: ' se cret ' },
    { username: 'ana@shop.test', password: ' se cret ' },
  ],
  [null, 'Type the test account’s username or email.'],
  [{ username: 'ana', password: 7 }, 'Type the test account’s password.'],
  [{ username: 'a'.repeat(201), password: 'x' }, 'The username is longer than 200 characters.'],
  [{ username: 'a', password: 'x'.repeat(501) }, 'The password is longer than 500 characters.'],
  [{ username: 'a', password: 'x\ny' }, 'The username and the password can’t have line breaks.'],
  [
    { username: 'a', password: `'"` },
    { username: 'a', password: `'"` },
  ],
  [{ username: 'a', password: `'"\`` }, UNQUOTABLE],
  [{ username: 'a', password: "'`\\n" }, UNQUOTABLE],
])('the typed account %j', (typed, expected) => {
  const parsed = parseAccount(typed)
  expect(parsed.ok ? parsed.data : parsed.error.message).toEqual(expected)
})

test('the account is sealed, and nothing without its key store', async () => {
  const account = { username: 'ana', password: 'opensesame' }
  // Removing an account that was never stored succeeds, too.
  expect(await writeAccount('prj/1', null)).toEqual({ ok: true, data: null })
  expect(await writeAccount('prj/1', account)).toEqual({ ok: true, data: null })
  expect(await readAccount('prj/1')).toEqual(account)
  // A slash in the id would open another folder, so it becomes an underscore.
  const file = join(folder, 'stage09', 'prj_1.account.bin')
  expect(readFileSync(file, 'utf8')).not.toContain(account.password)
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)

  // The sealed file stays where it is, and only the key store goes away: reading then gives null,
  // and writing fails with a message.
  const { available } = shell.keyStore
  shell.keyStore.available = async () => false
  expect(await readAccount('prj/1')).toBeNull()
  const message = `Encrypted storage (${OS.keychain}) is unavailable.`
  expect(await writeAccount('prj/1', account)).toMatchObject({ ok: false, error: { message } })
  shell.keyStore.available = available

  await writeAccount('prj/1', null)
  expect(await readAccount('prj/1')).toBeNull()
})

test('waivers are kept by their items until somebody takes them back', () => {
  const waiver = { name: 'Pays', problem: 'Not found', note: 'Known' }
  // A plain assignment to this key would set the object's prototype and store nothing, so it has
  // to end up as an own key.
  setWaiver('prj_2', { kind: 'scenario', id: '__proto__' }, waiver)
  setWaiver('prj_2', { kind: 'requirement', id: 'R-01' }, waiver)
  const stored = JSON.parse(readFileSync(join(folder, 'stage09', 'prj_2.waivers.json'), 'utf8'))
  expect(stored).toEqual(waiversOf('prj_2'))
  expect(Object.keys(stored.scenarios)).toEqual(['__proto__'])
  setWaiver('prj_2', { kind: 'requirement', id: 'R-01' }, null)
  expect(waiversOf('prj_2').requirements).toEqual({})
})

test.each(['damaged', '[]', '{"scenarios": {"S-01": {"name": 1}}}'])(
  'the waivers file %s holds none',
  text => {
    // The length tells the files apart, such as damaged_7 and damaged_2.
    const id = `damaged_${text.length}`
    writeFileSync(join(folder, 'stage09', `${id}.waivers.json`), text)
    expect(waiversOf(id)).toEqual({ scenarios: {}, requirements: {} })
  },
)
