/*
 * Plays out starts of the application on real temporary folders: an installation with two
 * versions, and one user's data with a note of an update that isn't settled. The tests share
 * nothing, since each builds this state anew and removes it at the end. As in a real start,
 * returnFromUpdate comes first and may restore the data, and keepVersion then makes the running
 * version the one in use. The checks look at what is left on the disk: the data, the version
 * folders, and which versions are noted as current and previous.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readCurrentVersion, readPreviousVersion, writeCurrentVersion } from './layout'
import { isSwitching, keepVersion, returnFromUpdate } from './settle'
import { readUnfinished, writeUnfinished } from './unfinished'

/** 0.1.0 is in use, and 0.2.0 has begun to take over: it has changed the tables of one user's data. */
function halfway() {
  const folder = mkdtempSync(join(tmpdir(), 'settle-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const place = (name: string) => {
    mkdirSync(join(folder, name))
    return join(folder, name)
  }
  const root = place('installation')
  const userData = place('data')
  for (const version of ['0.1.0', '0.2.0']) mkdirSync(join(root, version))
  writeCurrentVersion(root, '0.1.0')
  writeUnfinished(userData, { root, from: '0.1.0', to: '0.2.0', startedAt: '2026-01-01T00:00:00Z' })
  const data = { file: join(userData, 'data.db'), copy: join(userData, 'data.db.before-update') }
  writeFileSync(data.file, 'new tables')
  writeFileSync(data.copy, 'old tables')
  return { root, userData, data, place, tables: () => readFileSync(data.file, 'utf8') }
}

// The note names the folder "installation". With any other root the old tables still come back,
// but no failed version is reported, because that update belongs to somebody else's folder. The
// last row is the version on trial, which must find its own tables untouched.
test.each([
  ['the version before', 'installation', '0.1.0', { failedVersion: '0.2.0', isOnTrial: false }, 'old tables'],
  ['another installation', 'elsewhere', '0.2.0', { failedVersion: null, isOnTrial: false }, 'old tables'],
  ['a checkout', null, '0.2.0', { failedVersion: null, isOnTrial: false }, 'old tables'],
  ['the new version', 'installation', '0.2.0', { failedVersion: null, isOnTrial: true }, 'new tables'],
])(
  'the data that %s opens next is whole, and stays as it goes on there',
  (_, name, version, begun, tables) => {
    const half = halfway()
    const root = name && join(half.root, '..', name)
    const start = () => returnFromUpdate({ root, version, userData: half.userData }, half.data)
    expect(start()).toEqual(begun)
    expect(half.tables()).toBe(tables)
    // Weeks later nothing of it comes back.
    writeFileSync(half.data.file, 'weeks of work')
    // In the first three rows the first start has removed the note, so this one has nothing to
    // restore. In the last row the note is still there, but the version on trial never restores
    // the copy.
    start()
    expect(half.tables()).toBe('weeks of work')
  },
)

test('what failed goes, and the version that was left stays', () => {
  const { root, userData, data } = halfway()
  const versions = () => readdirSync(root).filter(name => /^\d/.test(name))
  // From here `before` names 0.1.0 and the note is gone. The failed updates below must not change
  // that.
  keepVersion(root, { root, version: '0.2.0', userData }, data)
  for (const to of ['0.3.0', '0.3.1', '0.3.2']) {
    mkdirSync(join(root, to))
    // Someone else has this one ready, and hasn't begun with it.
    if (to === '0.3.2') mkdirSync(join(root, '0.4.0'))
    writeUnfinished(userData, { root, from: '0.2.0', to, startedAt: '2026-01-01T00:00:00Z' })
    expect(returnFromUpdate({ root, version: '0.2.0', userData }, data).failedVersion).toBe(to)
    keepVersion(root, { root, version: '0.2.0', userData }, data)
    // returnFromUpdate has already removed the note, so keepVersion doesn't write `before` again.
    expect([versions().includes(to), readPreviousVersion(root)]).toEqual([false, '0.1.0'])
  }
  expect(versions()).toEqual(['0.1.0', '0.2.0', '0.4.0'])
})

test('whoever went back, and came here again, can still go back', () => {
  const { root, userData, data } = halfway()
  keepVersion(root, { root, version: '0.2.0', userData }, data)
  // This update goes backwards. Its target is older than 0.2.0, so it is reported as failed, but
  // its folder isn't removed.
  writeUnfinished(userData, { root, from: '0.2.0', to: '0.1.0', startedAt: '2026-01-01T00:00:00Z' })
  expect(returnFromUpdate({ root, version: '0.2.0', userData }, data).failedVersion).toBe('0.1.0')
  keepVersion(root, { root, version: '0.2.0', userData }, data)
  expect([existsSync(join(root, '0.1.0')), readPreviousVersion(root)]).toEqual([true, '0.1.0'])
})

test.runIf(process.platform === 'linux')('an impatient second start leaves the change alone', async () => {
  const { root, userData } = halfway()
  expect(isSwitching(userData)).toBe(false)
  // The command line in /proc begins with argv0, so this harmless process looks like the real
  // switcher.
  const switcher = spawn('sleep', ['60'], { argv0: 'switch.mjs' })
  await once(switcher, 'spawn')
  const update = { root, from: '0.1.0', to: '0.2.0', startedAt: '2026-01-01T00:00:00Z' }
  writeUnfinished(userData, { ...update, switcher: switcher.pid })
  expect(isSwitching(userData)).toBe(true)
  switcher.kill('SIGKILL')
  await once(switcher, 'exit')
  expect(isSwitching(userData)).toBe(false)
  // What the change has started itself goes on.
  writeUnfinished(userData, { ...update, switcher: process.ppid })
  // The id of the parent process ends the check before /proc is read.
  expect(isSwitching(userData)).toBe(false)
})

test('who shares the installation and has data of their own isn’t part of somebody’s update', () => {
  const { root, userData, data, place, tables } = halfway()
  const other = place('other')
  const theirs = { file: join(other, 'data.db'), copy: join(other, 'data.db.before-update') }
  writeFileSync(theirs.file, 'their tables')
  const running = { root, version: '0.1.0', userData: other }
  expect(returnFromUpdate(running, theirs)).toEqual({ failedVersion: null, isOnTrial: false })
  // Their data has no note, but 0.1.0 is current, so old versions are cleaned up. One version is
  // needed and two more may stay, so 0.2.0 survives.
  keepVersion(root, running, theirs)
  expect([readFileSync(theirs.file, 'utf8'), tables(), readCurrentVersion(root)]).toEqual([
    'their tables',
    'new tables',
    '0.1.0',
  ])

  keepVersion(root, { root, version: '0.2.0', userData }, data)
  expect([readCurrentVersion(root), readUnfinished(userData), existsSync(data.copy)]).toEqual([
    '0.2.0',
    null,
    false,
  ])
})
