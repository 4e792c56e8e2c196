import { expect, test } from 'vitest'
import { gitProject } from '../for-tests'
import { filesInFolder } from './own-index'
import { lockedGit } from './queue'
import { leaveFilesOut, usersFiles } from './users-files'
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
