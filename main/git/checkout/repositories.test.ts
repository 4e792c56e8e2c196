// Repositories that aren't as usual.

import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { setRepositories } from '../checkout-types'
import { commitFiles, commitStage } from '../stage-branches/commit'
import { enterStage } from '../stage-branches/enter'
import { mergeStage } from '../stage-branches/merge'
import { noteOf } from '../stage-branches/notes'
import { gitProject } from '../testing'
import { inWorkTree } from './work-tree'

const SPEC = '.vask/specs/SPEC.md'
const wording = { subject: 'docs: the spec' }

test('an empty repository gets its first commit', async () => {
  const shop = gitProject()
  for (const path of [shop.remote.path, shop.path]) rmSync(path, { recursive: true })
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', shop.remote.path])
  execFileSync('git', ['clone', '--quiet', shop.remote.path, shop.path], { stdio: 'ignore' })
  shop.write('mine.txt', 'mine\n')
  await commitFiles(shop.stage(1), wording, [{ path: SPEC, content: 'a spec\n' }])
  expect(noteOf('p1', 1)).toEqual({ busy: null, error: null })
  shop.approve(1)
  await mergeStage(shop.stage(1))
  expect([shop.remote.at('main', SPEC), shop.status()]).toEqual(['a spec', '?? mine.txt'])
})

test.each([
  ['cone', ['set', 'src']],
  ['no-cone', ['set', '--no-cone', '/src/']],
])(
  'documents are committed and stay in sight where only some files are checked out (%s)',
  async (_, args) => {
    const shop = gitProject()
    shop.write('src/a.ts', '')
    shop.commit('lib/b.ts', '')
    shop.git('push', '--quiet')
    shop.git('sparse-checkout', ...args)
    await commitFiles(shop.stage(1), wording, [{ path: SPEC, content: 'a spec\n' }])
    await enterStage(shop.stage(7))
    shop.write('src/a.ts', 'changed\n')
    await commitStage(shop.stage(7), wording)
    expect(noteOf('p1', 7).error).toBeNull()
    await enterStage(shop.stage(1))
    expect([shop.read(SPEC), existsSync(join(shop.path, 'lib')), shop.status()]).toEqual([
      'a spec\n',
      false,
      '',
    ])
    expect(shop.remote.git('ls-tree', '-r', '--name-only', 'plovin/stage-07-testing').split('\n')).toEqual([
      'README.md',
      'lib/b.ts',
      'src/a.ts',
    ])
  },
)

test('a copy of a commit has its submodules, no links, and leaves nothing behind', async () => {
  const shop = gitProject()
  // Only what talks to a remote has these, the user’s token among them.
  setRepositories({ ...shop.repositories, remoteSettings: async () => ({ 'protocol.file.allow': 'always' }) })
  shop.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', shop.remote.path, 'library')
  symlinkSync('/etc/passwd', join(shop.path, 'link'))
  shop.commit('a.ts', 'committed\n')
  shop.write('a.ts', 'half written\n')

  const copies = join(shop.folder, '.checkout.copies')
  const left = join(copies, '1-1')
  shop.git('worktree', 'add', '--quiet', '--detach', left)
  const seen = await inWorkTree(shop.checkout, shop.git('rev-parse', 'HEAD'), async path => {
    expect(readdirSync(copies)).toHaveLength(1)
    return ['a.ts', 'link', 'library/README.md'].map(file => readFileSync(join(path, file), 'utf8'))
  })
  expect(seen).toEqual(['committed\n', '/etc/passwd', 'A shop\n'])
  expect([existsSync(copies), shop.git('worktree', 'list').split('\n').length]).toEqual([false, 1])
  await expect(inWorkTree(shop.checkout, 'gone', async () => {})).rejects.toThrow(
    'gone isn’t in ~/Plovin/shop anymore.',
  )
})
