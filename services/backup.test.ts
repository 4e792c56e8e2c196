/*
 * Exercises `backUp` and `backUpServer` on real SQLite files in temporary folders. The first test
 * copies a running server's folder while invitations keep arriving, then ruins the live data file
 * and starts again from the copy. Its steps build on each other, so their order matters. The other
 * tests prepare a folder by hand, without a server, and look at what is refused and what is left
 * on disk.
 */
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'libsql'
import { expect, inject, onTestFinished, test, vi } from 'vitest'
import { backUp, backUpServer } from './backup'
import { bearer, PASSWORD, send, testServices } from './for-tests/server'

// On PostgreSQL the data is that server's to copy.
test.skipIf(inject('postgres'))(
  'a backup that is made while people work takes the place of damaged data',
  async () => {
    const logged = vi.spyOn(console, 'log').mockImplementation(() => {})
    onTestFinished(() => logged.mockRestore())
    const server = await testServices({ team: { host: '127.0.0.1', port: 0 } })
    const chosen = {
      link: server.services.firstLink?.split('/').pop(),
      email: 'ines@example.com',
      password: PASSWORD,
    }
    await send('POST', `${server.at.portal}/account/api/password`, chosen, { origin: server.at.portal })
    const auth = bearer((await server.signIn(chosen.email)).idToken)
    await send('POST', `${server.at.pipeline}/workspace`, { name: 'Halden' }, auth)
    const keys = async () =>
      (await send('GET', `${server.at.accounts}/auth/litellm-token`, undefined, auth)).data
    const before = await keys()

    let invited = 0
    let working = true
    const work = (async () => {
      while (working) {
        const invite = { email: `${invited}@example.com`, role: 'reviewer' }
        expect((await send('POST', `${server.at.pipeline}/workspace/members`, invite, auth)).status).toBe(201)
        invited++
      }
    })()
    await expect.poll(() => invited).toBeGreaterThan(20)
    // Read before the copy starts. Invitations confirmed later may or may not be in it, so only
    // this number can be demanded of the restored data.
    const confirmed = invited
    const backup = `${server.folder}-backup`
    const damaged = `${server.folder}-damaged`
    onTestFinished(() => {
      for (const folder of [backup, damaged]) rmSync(folder, { recursive: true, force: true })
    })
    await backUp(server.folder, backup)
    // The loop notices this only after its current request, so `work` is awaited before the server
    // closes.
    working = false
    await work
    // The mask keeps the bits of the group and of others: 0o600 & 0o077 is 0, but 0o644 & 0o077 is
    // 0o044.
    for (const file of readdirSync(backup)) expect(statSync(join(backup, file)).mode & 0o077, file).toBe(0)
    await expect(backUp(server.folder, backup)).rejects.toThrow('EEXIST')

    await server.services.close()
    const data = join(server.folder, 'data.db')
    // A write-ahead log from the running server would not belong to the file that is copied in
    // next.
    for (const file of ['data.db-wal', 'data.db-shm']) rmSync(join(server.folder, file), { force: true })
    cpSync(join(backup, 'data.db'), data)
    truncateSync(data, Math.floor(statSync(data).size / 2))
    await expect(server.restart()).rejects.toThrow(`${data} is damaged`)

    renameSync(server.folder, damaged)
    cpSync(backup, server.folder, { recursive: true })
    await server.restart()
    const again = bearer((await server.signIn(chosen.email)).idToken)
    const members = await send('GET', `${server.at.pipeline}/workspace/members`, undefined, again)
    expect(members.data.length).toBeGreaterThan(confirmed)
    expect(await keys()).toEqual(before)
  },
)

test.each([
  ['a text', 4096 * 20 + 200, 1000],
  ['a whole page', 4096 * 20, 100],
  ['the beginning', 0, 16],
])('a copy of data with damage in %s doesn’t pass for a backup', async (_, from, length) => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const file = join(folder, 'data.db')
  const database = new Sqlite(file)
  database.exec('create table notes (id integer primary key, text text)')
  const add = database.prepare('insert into notes (text) values (?)')
  // The notes fill more than 100,000 bytes. So the damage from byte 81,920 on (4096 * 20, where
  // the 21st page begins) hits pages that are in use.
  for (let note = 0; note < 1000; note++) add.run(`${note} ${'x'.repeat(100)}`)
  database.close()
  const bytes = readFileSync(file)
  writeFileSync(file, bytes.fill(0x41, from, from + length))
  await expect(backUpServer({ folder }, join(folder, 'copy'))).rejects.toThrow(`${file} is damaged`)
})

test('a backup that is started without the settings of the server doesn’t pass for one of it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  writeFileSync(join(folder, 'keys.json'), '{}')
  const into = join(folder, 'backups', 'today')
  await expect(backUpServer({ folder }, into)).rejects.toThrow(`There is no data in ${folder}`)
  // The check comes before `backUp` makes any folder, so a refused attempt leaves nothing that
  // looks like a backup.
  expect(existsSync(into)).toBe(false)
  const database = 'postgresql://db.example.com/plovin'
  // Nothing connects to this address. That it is given at all makes the missing `data.db`
  // acceptable and changes the answer.
  expect(await backUpServer({ folder, database }, into)).toContain('pg_dump')
  expect(readdirSync(into)).toEqual(['keys.json'])
})
