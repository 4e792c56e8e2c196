// What is read from git's own files is what git itself would answer, also right after somebody else has changed it.

import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { open } from '../checkout/open'
import { gitProject } from '../for-tests'
import { branchTips } from './branch-tips'
import { commitInFile } from './commit-in-file'
import { identity, PLOVIN_IDENTITY } from './identity'
import { sha } from './sha'
import { tipInFile } from './tip-in-file'

test('a branch stands where git says, wherever git keeps it', async () => {
  const shop = gitProject()
  shop.git('branch', 'old')
  shop.git('branch', 'moved')
  shop.git('branch', 'gone')
  // Packs all three branches, so that the next steps leave a mixture: `old` stays packed, `moved`
  // gets a file of its own that must win over its older packed entry, and `gone` loses its entry.
  shop.git('pack-refs', '--all')
  shop.commit('README.md', 'Two shops\n')
  shop.git('branch', '--force', 'moved')
  shop.git('branch', '--quiet', '-D', 'gone')
  // Makes `refs/heads/folder` a directory, so that a lookup of the branch `folder` meets no file
  // there and must give null.
  shop.git('branch', 'folder/below')
  shop.git('symbolic-ref', 'refs/heads/alias', 'refs/heads/old')
  const place = join(shop.folder, 'beside it')
  shop.git('worktree', 'add', '--quiet', '-b', 'beside', place)

  /** One for each folder that the repository is checked out in. */
  const handles = [await open(shop.checkout), await open({ ...shop.checkout, path: place })]

  const heads = ['main', 'old', 'moved', 'gone', 'folder', 'folder/below', 'alias', 'beside', 'none']
  const refs = ['HEAD', ...heads.map(name => `refs/heads/${name}`), 'refs/remotes/origin/HEAD']
  for (const handle of handles) {
    const list = shop.git('-C', handle.dir, 'for-each-ref', '--format=%(refname) %(objectname)')
    const tips = new Map(list.split('\n').map(line => line.split(' ') as [string, string]))
    // `for-each-ref` doesn't list HEAD, and each worktree has its own, so it is asked for in the
    // handle's folder.
    tips.set('HEAD', shop.git('-C', handle.dir, 'rev-parse', 'HEAD'))
    expect(await Promise.all(refs.map(ref => tipInFile(handle, ref)))).toEqual(
      refs.map(ref => tips.get(ref) ?? null),
    )
  }

  /** Of each branch, whether it is the one that is checked out there. */
  const areCurrent = async () => (await branchTips(handles[1]!, heads)).map(({ current }) => current)
  // Names without a branch, such as `none`, still get an entry, which is false.
  expect(await areCurrent()).toEqual(heads.map(name => name === 'beside'))

  // HEAD now holds a commit instead of a branch's name. `old` stands at the same commit, yet
  // mustn't count as checked out.
  shop.git('-C', place, 'switch', '--quiet', '--detach', 'old')
  expect(await areCurrent()).not.toContain(true)
  expect(await sha(handles[1]!, 'HEAD')).toBe(shop.git('rev-parse', 'old'))
})

test('git itself is asked where its files don’t say it plainly', async () => {
  const shop = gitProject()
  const handle = await open(shop.checkout)
  const tip = shop.git('rev-parse', 'HEAD')
  // Undefined means that git has to be asked, unlike null, which says that there is no such
  // branch.
  for (const revision of [tip, 'main', 'refs/heads/main~0', 'refs/heads/../heads/main', 'refs/tags/v1']) {
    expect(await tipInFile(handle, revision)).toBeUndefined()
  }
  expect(await sha(handle, 'refs/heads/main~0')).toBe(tip)
  writeFileSync(join(shop.path, '.git/refs/heads/broken'), '')
  expect(await tipInFile(handle, 'refs/heads/broken')).toBeUndefined()

  // Some repositories keep their branches in tables. As far as their files go, this one looks like it.
  shop.git('pack-refs', '--all')
  // With the branches packed and that file renamed, `main` is in neither place. If this folder
  // went unnoticed, the answer would be null, as if the branch didn't exist.
  mkdirSync(join(shop.path, '.git/reftable'))
  renameSync(join(shop.path, '.git/packed-refs'), join(shop.path, '.git/packed'))
  expect(await tipInFile(handle, 'refs/heads/main')).toBeUndefined()
})

test('a new commit is read without git, and a packed one isn’t', async () => {
  const shop = gitProject()
  const handle = await open(shop.checkout)
  shop.git('commit', '--quiet', '--allow-empty', '--message', 'One\n\nWith: more')
  const commit = shop.git('rev-parse', 'HEAD')
  expect(await commitInFile(handle, commit)).toEqual(expect.arrayContaining(['One', 'With: more']))
  // Moves the commit from a file of its own into a pack, so the null below doesn't say that the
  // commit is missing.
  shop.git('repack', '--quiet', '-a', '-d')
  expect(await commitInFile(handle, commit)).toBeNull()
})

test('a setting of the repository counts at once, and of files that it includes too', async () => {
  const shop = gitProject()
  const handle = await open(shop.checkout)
  const origin = async () => (await handle.settings()).origin
  expect(await identity(handle)).toEqual([])

  shop.git('config', '--unset', 'user.email')
  expect(await identity(handle)).toEqual(PLOVIN_IDENTITY)
  expect(await origin()).toBe('../remote.git')

  // Git swaps only the beginning: of `../remote.git`, the `../` gives way and `remote.git` stays.
  shop.git('config', 'url.https://git.example/.insteadOf', '../')
  expect(await origin()).toBe('https://git.example/remote.git')

  shop.git('remote', 'remove', 'origin')
  expect(await origin()).toBeNull()

  shop.git('config', 'include.path', 'more')
  const included = join(shop.path, '.git/more')
  // Both contents have the same length, and the second round changes the included file alone, so
  // neither its size nor the repository's own config shows the change.
  for (const email of ['a@example.com', 'b@example.com']) {
    writeFileSync(included, `[user]\n\temail = ${email}\n`)
    const { values, ownNames: own } = await handle.settings()
    expect([values.get('user.email'), own.includes('user.email')]).toEqual([[email], true])
  }
})
