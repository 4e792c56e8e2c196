/*
 * Checks that moving files into the stash or aside never reaches through a symbolic link into the
 * folder it leads to. Each test starts from the same project, whose committed `docs` has become a
 * link, and then compares git's status, the text read through `docs/0.md` and the number of files
 * elsewhere. A lower number would mean that files behind the link were deleted.
 */
import { mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { changedFiles } from '../commands/changed-files'
import { gitProject } from '../for-tests'
import { stashFiles } from './guard'
import { moveOutOfTheWay } from './out-of-the-way'
import { lockedGit } from './queue'

/**
 * Fewer than the 100 files that `deleteUnchanged` handles at once, so they all go in one batch.
 */
const NAMES = Array.from({ length: 20 }, (_, index) => `${index}.md`)

/** Somebody has put a link in the place of a committed folder. It leads to one elsewhere, with files of the same names. */
function linkedProject() {
  const shop = gitProject()
  const elsewhere = join(shop.folder, 'elsewhere')
  mkdirSync(elsewhere)
  for (const name of NAMES) {
    shop.write(`docs/${name}`, 'committed')
    writeFileSync(join(elsewhere, name), 'elsewhere')
  }

  shop.commit('docs/0.md', 'committed')
  rmSync(join(shop.path, 'docs'), { recursive: true })
  symlinkSync(elsewhere, join(shop.path, 'docs'))
  /** What the first file says, and how many there are elsewhere. */
  const look = () => [shop.read('docs/0.md'), readdirSync(elsewhere).length]
  return { shop, look }
}

test('files elsewhere stay when a link to them goes into the stash', async () => {
  const { shop, look } = linkedProject()
  // The link is named as well, so `withoutLinked` keeps the paths below it. It has to go first:
  // after that, `docs/0.md` no longer leads elsewhere.
  const files = ['docs', ...NAMES.map(name => `docs/${name}`)]
  expect(await stashFiles(shop.stage(7), 'an agent', files)).toBe('plovin: an agent')

  expect([shop.status(), ...look()]).toEqual(['', 'committed', NAMES.length])
})

test('a link waits aside without the files that it leads to', async () => {
  const { shop, look } = linkedProject()
  const before = shop.status()

  await lockedGit(shop.checkout, async handle => {
    const putBack = await moveOutOfTheWay(handle, await changedFiles(handle, ['docs']))
    expect([shop.status(), ...look()]).toEqual(['', 'committed', NAMES.length])
    await putBack()
  })
  expect([shop.status(), ...look()]).toEqual([before, 'elsewhere', NAMES.length])
})

test('files behind a link that stays where it is are left alone', async () => {
  const { shop, look } = linkedProject()
  const before = shop.status()

  // Without `docs` itself among the paths, `withoutLinked` drops all 20, and nothing is moved or
  // restored.
  const files = NAMES.map(name => `docs/${name}`)

  await lockedGit(shop.checkout, async handle => {
    const putBack = await moveOutOfTheWay(handle, await changedFiles(handle, files))
    await putBack()
  })
  await stashFiles(shop.stage(7), 'an agent', files)
  expect([shop.status(), ...look()]).toEqual([before, 'elsewhere', NAMES.length])
})

test('a file that was deleted in a folder isn’t deleted where another branch’s link leads', async () => {
  const { shop, look } = linkedProject()
  shop.git('switch', '--quiet', '--create', 'other')
  shop.git('add', '--all')
  shop.git('commit', '--quiet', '--message', 'Link')
  shop.git('switch', '--quiet', 'main')

  rmSync(join(shop.path, 'docs/0.md'))

  await lockedGit(shop.checkout, async handle => {
    const putBack = await moveOutOfTheWay(handle, await changedFiles(handle))
    shop.git('switch', '--quiet', 'other')
    // `docs` is a link by now, so the noted deletion of `docs/0.md` is skipped; carried out, it
    // would leave 19 files elsewhere.
    await putBack()
  })
  expect([shop.status(), ...look()]).toEqual(['', 'elsewhere', NAMES.length])
})
