// Cuts the disk off from its power while the last work is only in memory.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { makeDisk } from '../../../test/doubles/disk.mjs'
import { GIT_SETTINGS } from '../../../test/doubles/git-settings'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { type GitProject, gitProject, startAnew } from '../for-tests'

/**
 * Gives the projects of the first two tests a disk that can lose its power, lets work settle
 * there, calls `cut` and looks at what can still be read. `startApplication` supplies two helpers
 * on top of `hold`, and is called again after the cut so that the next commit meets what the disk
 * has kept. The modules are imported inside the functions, after `startAnew`; imports at the top
 * would be loaded before it. Where `makeDisk` gives nothing, those two tests are skipped. The last
 * test needs no such disk: it empties a ref file by hand.
 */
const disk = makeDisk()
afterAll(() => disk?.remove())

/** Starts the application anew. `visit` has a stage take the folder, `commit` writes and commits a file. */
async function startApplication(shop: GitProject) {
  await startAnew(shop)
  const { hold } = await import('./hold')
  const { commitStage } = await import('../stage-branches/commit')
  const { noteOf } = await import('../stage-branches/notes')
  const visit = (stage: number) => hold(shop.stage(stage), {}, async tree => tree.branch)
  const commit = (file: string, content: string) =>
    hold(shop.stage(6), {}, async tree => {
      shop.make(file, content)
      await commitStage(shop.stage(6), { subject: `feat: ${content}` })
      // A commit that went wrong shows in the stage's note, so the test stops here instead of at a
      // later comparison.
      expect(noteOf('p1', 6).error).toBeNull()
      return tree.branch
    })
  return { visit, commit }
}

test.runIf(disk)('what was committed is still there, and the next commit takes none of it back', async () => {
  const shop = gitProject({}, disk!.path)
  // The remote is on the same disk, but a real one would be elsewhere: it loses nothing.
  shop.remote.git('config', 'core.fsync', 'all')
  const before = await startApplication(shop)
  await before.commit('cart.ts', 'one')
  const branch = await before.commit('list.ts', 'two')
  // With each change of the branch, git writes both files anew.
  await before.visit(1)
  // Back on the stage with the commits, `cart.ts` and `list.ts` have just been written again when
  // the power goes.
  await before.visit(6)
  await disk!.cut()

  const after = await startApplication(shop)
  await after.commit('shop.ts', 'three')
  // Newest first: the commit made after the cut has to sit on the two from before it. Older
  // commits of the project are cut off by `slice`.
  expect(shop.subjects(branch).slice(0, 3)).toEqual(['feat: three', 'feat: two', 'feat: one'])
  expect(['cart.ts', 'list.ts', 'shop.ts'].map(file => shop.at(branch, file))).toEqual([
    'one',
    'two',
    'three',
  ])
  // No output means that no object is missing or damaged. Objects that nothing refers to would be
  // reported too without `--no-dangling`.
  expect(shop.git('fsck', '--no-dangling')).toBe('')
})

test.runIf(disk)(
  'a clone that has just been made, and what an agent has just written, are whole',
  async () => {
    const shop = gitProject({}, disk!.path)
    await startAnew(shop)
    const { clone } = await import('../repositories/clone')
    const { open } = await import('./open')
    const { fetch } = await import('../commands/fetch')
    const { hold } = await import('./hold')
    const { setShell } = await import('../../core/shell')
    setShell(fakeShell(shop.folder))
    const path = join(shop.folder, 'clone')

    const env = { PATH: process.env.PATH, HOME: process.env.HOME, GIT_CONFIG_GLOBAL: GIT_SETTINGS }
    expect(await clone(path, { bin: 'git', env, url: shop.remote.path, github: null })).toBeNull()

    const turn = async () => shop.write('.vask/specs/SPEC.md', 'A spec')
    await hold(shop.stage(1), {}, tree => tree.guard('a turn', turn, ['.vask']))
    // The cut comes as soon as `hold` has settled, so what `turn` wrote has to be on the disk by
    // then.
    await disk!.cut()

    expect(await fetch(await open({ path, display: path }, env))).toBeNull()
    expect(shop.read('.vask/specs/SPEC.md')).toBe('A spec')
  },
)

test('a clone whose record of the remote was emptied by an earlier cut is mended', async () => {
  const shop = gitProject()
  const { visit } = await startApplication(shop)
  const record = join(shop.path, '.git/refs/remotes/origin/HEAD')
  writeFileSync(record, '')
  // Shows that the empty ref does stop git. Otherwise the fetch at the end would prove nothing
  // about the mending.
  expect(() => shop.git('fetch', 'origin')).toThrow()
  await visit(1)
  expect(shop.git('fetch', 'origin')).toBe('')
})
