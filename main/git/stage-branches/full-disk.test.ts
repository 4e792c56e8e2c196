// What happens when a disk is full. The tests make a small one, which only root can.

import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { cpSync, mkdtempSync, rmSync, statfsSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { stashFiles } from '../checkout/guard'
import { gitProject } from '../for-tests'
import { commitStage } from './commit'
import { enterStage } from './enter'
import { noteOf } from './notes'

const MEGABYTE = 2 ** 20
const BRANCH = 'plovin/stage-07-testing'

/** Answers its path, or null where it can't be made. */
function makeSmallDisk(): string | null {
  const disk = mkdtempSync(join(tmpdir(), 'disk-'))
  onTestFinished(() => rmSync(disk, { recursive: true, force: true }))
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=48m', 'tmpfs', disk], { stdio: 'ignore' })
  } catch {
    return null
  }
  // Vitest runs these hooks in reverse order, so the disk is unmounted before the folder it hangs
  // in is removed. `--lazy` detaches it even while something still uses it.
  onTestFinished(() => void execFileSync('umount', ['--lazy', disk]))
  return disk
}

test('a full disk leaves everything as it was', async context => {
  const disk = makeSmallDisk()
  if (!disk) return context.skip()

  const shop = gitProject({}, disk)
  shop.git('switch', '--quiet', '--create', BRANCH)
  // Random bytes don't compress, so git stores all 5 MB, and checking the branch out needs another
  // 5 MB.
  writeFileSync(join(shop.path, 'film.mov'), randomBytes(5 * MEGABYTE))
  shop.commit('other.txt', 'of the stage\n')
  shop.git('switch', '--quiet', 'main')

  shop.make('README.md', 'Mine\n')
  shop.make('.vask/specs/SPEC.md', 'unfinished\n')
  const before = shop.status()

  const filler = join(disk, 'filler')
  /** Leaves so many bytes free. */
  const fill = (left: number) => {
    // The old filler has to go before the free space is read. Otherwise its space counts as used,
    // and the new one comes out too small. With 30 MB free and `left` at 5 MB, 25 MB are written.
    rmSync(filler, { force: true })
    const { bavail, bsize } = statfsSync(disk)
    writeFileSync(filler, Buffer.alloc(bavail * bsize - left))
  }

  // film.mov alone would take up these 5 MB, so the switch to the stage's branch runs out of room.
  fill(5 * MEGABYTE)
  const message = 'The disk that holds ~/Plovin/shop is full. Make room on it, then retry.'
  await expect(enterStage(shop.stage(7))).rejects.toThrow(message)
  expect([shop.branch(), shop.status(), shop.read('README.md')]).toEqual(['main', before, 'Mine\n'])
  expect(shop.read('.vask/specs/SPEC.md')).toBe('unfinished\n')

  rmSync(filler)
  await enterStage(shop.stage(7))
  expect([shop.branch(), shop.read('README.md')]).toEqual([BRANCH, 'Mine\n'])

  writeFileSync(join(shop.path, 'more.mov'), randomBytes(MEGABYTE))
  await shop.handToAgent()
  // A quarter of a megabyte can't hold what git stores of more.mov, 1 MB of random bytes.
  // `commitStage` doesn't reject then, so the failure is read from the stage's note.
  fill(MEGABYTE / 4)
  await commitStage(shop.stage(7), { subject: 'docs: the spec' })
  expect(noteOf('p1', 7).error).toMatch(/No space left on device/)
  expect([shop.branch(), shop.read('README.md')]).toEqual([BRANCH, 'Mine\n'])

  rmSync(filler)
  await commitStage(shop.stage(7), { subject: 'docs: the spec' })
  expect(noteOf('p1', 7).error).toBeNull()
  expect(shop.remote.at(BRANCH, 'README.md')).toBe('Mine')
})

test('what goes into the stash leaves the folder also where git’s own one is on another disk', async context => {
  const disk = makeSmallDisk()
  if (!disk) return context.skip()

  const shop = gitProject()
  const gitFolder = join(shop.path, '.git')
  cpSync(gitFolder, join(disk, 'git'), { recursive: true })
  rmSync(gitFolder, { recursive: true })
  // A `.git` file with this line sends git to the folder on the small disk. A plain rename can't
  // move files from the checkout to there, since it doesn't work across file systems.
  writeFileSync(gitFolder, `gitdir: ${disk}/git\n`)

  shop.write('new.ts', 'new\n')
  symlinkSync('new.ts', join(shop.path, 'link'))

  expect(await stashFiles(shop.stage(7), 'an agent', ['link', 'new.ts'])).toBe('plovin: an agent')
  expect(shop.status()).toBe('')
})
