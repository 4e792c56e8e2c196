import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { gitProject } from '../for-tests'
import { commitPhase } from '../phase-branches/commit'
import { hold } from './hold'
import { filesInFolder } from './own-index'
import { lockedGit } from './queue'
import { leaveFilesOut, noteCheckBegins, usersFiles, usersFilesInChecks } from './users-files'
import { noteWritten } from './written'

test('who has left a file out isn’t asked for it again, however long they go on with it', async () => {
  const shop = gitProject()
  shop.write('README.md', 'Half a thought\n')
  shop.write('salaries.txt', 'Private\n')
  const asked = async (options = {}) =>
    (await usersFiles(shop.checkout, options)).flatMap(({ path, asks }) => (asks ? path : [])).toSorted()
  expect(await asked()).toEqual(['README.md', 'salaries.txt'])
  await leaveFilesOut(shop.checkout)
  shop.write('README.md', 'A thought\n')
  shop.write('prices.js', '')
  expect(await asked()).toEqual(['prices.js'])
  // One of them is known to have mended something.
  expect(await asked({ mendsByHand: true })).toEqual(['README.md', 'prices.js'])

  await leaveFilesOut(shop.checkout)
  await lockedGit(shop.checkout, async handle =>
    noteWritten(handle, ['README.md'], await filesInFolder(handle), 'both'),
  )
  expect(await asked()).toEqual([])
  // An agent goes on with it.
  shop.write('README.md', 'A thought, and how to start the shop\n')
  await lockedGit(shop.checkout, async handle =>
    noteWritten(handle, ['README.md'], await filesInFolder(handle), 'both'),
  )
  expect(await asked()).toEqual(['README.md'])

  shop.git('add', 'salaries.txt')
  shop.git('commit', '--quiet', '--message', 'Publish the salaries')
  shop.write('salaries.txt', 'Private again\n')
  expect(await asked()).toEqual(['README.md', 'salaries.txt'])
})

test('the checks ask only for what was changed after one of them had failed, perhaps on another computer', async () => {
  const shop = gitProject()
  shop.commit('pay.js', 'debugger\n')
  shop.write('README.md', 'Half a thought\n')
  const asked = (failedSince: string | null) =>
    lockedGit(shop.checkout, async handle => {
      const files = await filesInFolder(handle)
      await noteCheckBegins(handle, files, failedSince)
      const changed = ['README.md', 'pay.js'].map(path => ({
        path,
        committed: 'earlier',
        content: files.get(path) ?? null,
        isShared: false,
        isUnsure: false,
      }))
      return (await usersFilesInChecks(handle, changed)).flatMap(({ path, asks }) => (asks ? path : []))
    })
  expect(await asked(null)).toEqual([])

  const failedAt = new Date()
  utimesSync(join(shop.path, 'README.md'), 0, 0)
  await sleep(20)
  shop.write('pay.js', 'mended()\n')
  expect(await asked(failedAt.toISOString())).toEqual(['pay.js'])
  shop.write('README.md', 'A thought\n')
  expect(await asked(failedAt.toISOString())).toEqual(['README.md', 'pay.js'])
})

test('what was left out before the application’s update stays out of an approval right behind it', async () => {
  const shop = gitProject()
  shop.write('.git/plovin/users-choices.json', JSON.stringify({ 'README.md': false }))
  const file = { committed: 'earlier', content: 'now', isShared: false, isUnsure: false }
  const files = ['README.md', 'pay.js'].map(path => ({ path, ...file }))
  expect(await lockedGit(shop.checkout, handle => usersFilesInChecks(handle, files))).toEqual([
    { path: 'README.md', belongs: false, asks: false },
    { path: 'pay.js', belongs: true, asks: true },
  ])
})

test('a private key is never asked for, whatever it is called, and gets into no commit', async () => {
  const shop = gitProject()
  shop.write('deploy', `-----BEGIN OPENSSH PRIVATE KEY-----\n${'b3Bl'.repeat(17)}\n`)
  shop.write('read-key.js', 'key.startsWith("-----BEGIN PRIVATE KEY-----")\n')
  expect(await usersFiles(shop.checkout)).toEqual([
    { path: 'deploy', belongs: false, asks: false, isKey: true },
    { path: 'read-key.js', belongs: false, asks: true },
  ])
  const phase = { ...shop.stage(6), phase: { number: 1, name: 'Cart' } }
  const agreed = ['deploy', 'read-key.js']
  await hold(phase, {}, () =>
    expect(commitPhase(phase, { subject: 'feat: all' }, { agreed })).rejects.toThrow(
      'deploy is a private key',
    ),
  )
})

test('a file that a command may have written is ticked when the code needs it', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', 'phase')
  shop.commit('cities.js', "read('data/cities.csv')\n")
  shop.git('switch', '--quiet', 'main')
  shop.write('data/cities.csv', 'Lisbon\n')
  shop.write('salaries.csv', 'private\n')
  await lockedGit(shop.checkout, async handle =>
    noteWritten(handle, ['data/cities.csv', 'salaries.csv'], await filesInFolder(handle), 'unsure'),
  )
  expect(await usersFiles(shop.checkout, { branch: 'phase' })).toEqual([
    { path: 'data/cities.csv', belongs: true, asks: true, isUnsure: true },
    { path: 'salaries.csv', belongs: false, asks: true, isUnsure: true },
  ])

  // The checks tick it as well.
  shop.git('switch', '--quiet', 'phase')
  const file = { committed: null, content: 'now', isShared: false, isUnsure: true }
  const files = ['data/cities.csv', 'salaries.csv'].map(path => ({ path, ...file }))
  expect(await lockedGit(shop.checkout, handle => usersFilesInChecks(handle, files))).toMatchObject([
    { belongs: true },
    { belongs: false },
  ])
})

test('the user’s files are known also while another stage has the folder, and its documents aren’t theirs', async () => {
  const shop = gitProject()
  shop.write('salaries.txt', 'private\n')
  await hold(shop.stage(1), {}, async () => {
    shop.write('.vask/specs/SPEC.md', 'half written by an agent\n')
    const asked = async () => (await usersFiles(shop.checkout)).filter(({ asks }) => asks)
    expect(await asked()).toMatchObject([{ path: 'salaries.txt' }])
    await leaveFilesOut(shop.checkout)
    expect(await asked()).toEqual([])
  })
})

test('packages that the product ignores aren’t taken for the user’s while an earlier stage’s branch is checked out', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', 'phase')
  shop.commit('.gitignore', 'node_modules\n')
  shop.git('switch', '--quiet', 'main')
  shop.write('node_modules/cart/index.js', 'cart()\n')
  shop.write('prices.js', '')
  expect(await usersFiles(shop.checkout, { branch: 'phase' })).toMatchObject([{ path: 'prices.js' }])
  // Nobody has the branch here.
  expect(await usersFiles(shop.checkout, { branch: 'merged' })).toHaveLength(2)
})
