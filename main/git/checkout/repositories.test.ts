// Repositories that aren't as usual: empty ones, clones of a part, and those with settings of the user's own.

import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { setRepositories } from '../checkout-types'
import { gitProject } from '../for-tests'
import { commitFiles, commitStage } from '../stage-branches/commit'
import { enterStage } from '../stage-branches/enter'
import { mergeStage } from '../stage-branches/merge'
import { noteOf } from '../stage-branches/notes'
import { hold } from './hold'
import { inWorkTree } from './work-tree'

/**
 * The folder's name begins with a dot, which the ignore pattern `.*` in a test below relies on.
 */
const SPEC = '.vask/specs/SPEC.md'
const wording = { subject: 'docs: the spec' }

test('an empty repository gets its first commit', async () => {
  const shop = gitProject()
  for (const path of [shop.remote.path, shop.path]) rmSync(path, { recursive: true })
  // The remote is bare and has no commit, so there is no base branch yet that a stage could start
  // from. Git warns when such a repository is cloned, hence the ignored output.
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', shop.remote.path])
  execFileSync('git', ['clone', '--quiet', shop.remote.path, shop.path], { stdio: 'ignore' })

  // This file belongs to the user. It has to be untracked still at the end, which `?? mine.txt` in
  // the status shows: the first commit takes the spec alone.
  shop.write('mine.txt', 'mine\n')
  await commitFiles(shop.stage(1), wording, [{ path: SPEC, content: 'a spec\n' }])
  expect(noteOf('p1', 1)).toEqual({ busy: null, error: null })

  shop.approve(1)
  await mergeStage(shop.stage(1))
  expect([shop.remote.at('main', SPEC), shop.status()]).toEqual(['a spec', '?? mine.txt'])
})

// Git wants a folder's name in cone mode and a pattern in the other, so `showDocuments` adds
// `.vask` in the first case and `/.vask/` in the second.
test.each([
  ['cone', ['set', 'src']],
  ['no-cone', ['set', '--no-cone', '/src/']],
])(
  'documents are committed and stay in sight where only some files are checked out (%s)',
  async (_, args) => {
    const shop = gitProject()
    shop.make('src/a.ts', '')
    shop.commit('lib/b.ts', '')
    shop.git('push', '--quiet')
    shop.git('sparse-checkout', ...args)

    await commitFiles(shop.stage(1), wording, [{ path: SPEC, content: 'a spec\n' }])
    await enterStage(shop.stage(7))
    shop.make('src/a.ts', 'changed\n')
    await commitStage(shop.stage(7), wording)
    expect(noteOf('p1', 7).error).toBeNull()

    // Going back to stage 1 is the step at which the spec could vanish from the folder. It has to
    // be there, while `lib` stays out of sight and git sees no change.
    await enterStage(shop.stage(1))
    expect([shop.read(SPEC), existsSync(join(shop.path, 'lib')), shop.status()]).toEqual([
      'a spec\n',
      false,
      '',
    ])
    // `lib/b.ts` was not in the folder when stage 7 was committed. If its absence counted as a
    // deletion, it would be missing from this list.
    expect(shop.remote.git('ls-tree', '-r', '--name-only', 'plovin/stage-07-testing').split('\n')).toEqual([
      'README.md',
      'lib/b.ts',
      'src/a.ts',
    ])
  },
)

// The pattern `.*` matches `.vask`, so a plain `git add` would refuse the spec. With the other two
// settings git refuses text with bare line feeds, as its line ends wouldn't survive a commit and a
// checkout unchanged.
test.each([
  ['ignore names with a dot', { 'core.excludesFile': 'ignore' }],
  ['change line ends and refuse to', { 'core.autocrlf': 'true', 'core.safecrlf': 'true' }],
])('documents reach the base branch though the user’s settings %s', async (_, settings) => {
  const shop = gitProject()
  shop.commit('ignore', '.*\n')
  shop.git('push', '--quiet')
  for (const [name, value] of Object.entries(settings)) shop.git('config', name, value)

  await commitFiles(shop.stage(1), wording, [{ path: SPEC, content: 'a spec\n' }])
  shop.approve(1)
  // The merge gets another text than the stage has committed, and the base branch must end up with
  // this one: "as approved", not "a spec".
  await mergeStage(shop.stage(1), { files: [{ path: SPEC, content: 'as approved\n' }] })

  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC), shop.status()]).toEqual([
    null,
    'as approved',
    '',
  ])
})

test('a pattern whose branches would be below another branch is named', async () => {
  // Stage 1 makes this `main/01`. Git can't have that next to `main`, since a name is either a
  // branch or a folder of branches.
  const shop = gitProject({ branchPattern: 'main/{stage}' })
  await expect(enterStage(shop.stage(1))).rejects.toThrow(
    'git makes no branch main/01 where one is called main. Choose another pattern for branches in Settings',
  )
})

test('a clone of a single branch hears what others push to a stage’s', async () => {
  const shop = gitProject()
  // With this setting a plain fetch updates `origin/main` alone, so the stage's branch on the
  // remote would go unnoticed.
  shop.git('config', 'remote.origin.fetch', '+refs/heads/main:refs/remotes/origin/main')

  const colleague = shop.colleague()
  const branch = 'plovin/stage-01-premise'
  colleague.git('switch', '--quiet', '--create', branch)
  colleague.commit(SPEC, 'theirs\n')
  colleague.git('push', '--quiet', 'origin', branch)

  expect(await enterStage(shop.stage(1))).toBe(branch)
  expect(shop.read(SPEC)).toBe('theirs\n')

  colleague.commit('review.md', 'theirs\n')
  colleague.git('push', '--quiet', 'origin', branch)
  // Both sides now have something new: the colleague's `review.md` is on the remote, and this edit
  // is only here. The commit has to join them, as a push of ours alone would be refused.
  shop.write(SPEC, 'ours\n')
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1).error).toBeNull()
  expect([shop.remote.at(branch, SPEC), shop.remote.at(branch, 'review.md')]).toEqual(['ours', 'theirs'])
})

test('what is deleted comes back also where commits have longer names', async () => {
  const shop = gitProject()
  for (const path of [shop.remote.path, shop.path]) rmSync(path, { recursive: true })
  // Names of commits have 64 hex digits with SHA-256 instead of 40. Both repositories need the
  // same format, since git doesn't push from one to the other.
  const init = ['init', '--quiet', '--object-format=sha256', '--initial-branch=main']
  execFileSync('git', [...init, '--bare', shop.remote.path])
  execFileSync('git', [...init, shop.path])
  shop.git('remote', 'add', 'origin', shop.remote.path)
  shop.git('config', 'user.name', 'Ines')
  shop.git('config', 'user.email', 'ines@example.com')

  shop.commit('README.md', 'A shop\n')

  // The deleted file lies outside `.vask`, the path given to `guard`, and has to be back once
  // `hold` has ended.
  await hold(shop.stage(1), {}, tree =>
    tree.guard('a turn', async () => rmSync(join(shop.path, 'README.md')), ['.vask']),
  )
  expect(shop.read('README.md')).toBe('A shop\n')
})

test('a copy of a commit has its submodules, no links out of it, and leaves nothing behind', async () => {
  const shop = gitProject()

  // These settings are for commands that talk to a remote alone, since the user’s token is among them.
  setRepositories({ ...shop.repositories, remoteSettings: async () => ({ 'protocol.file.allow': 'always' }) })
  // Git doesn't clone submodules from local paths by default. `-c` allows it for this one command,
  // so the copy below depends on `remoteSettings` for the same permission.
  shop.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', shop.remote.path, 'library')
  symlinkSync('/etc/passwd', join(shop.path, 'link'))
  symlinkSync('a.ts', join(shop.path, 'near'))
  shop.commit('a.ts', 'committed\n')
  shop.write('a.ts', 'half written\n')

  const copies = join(shop.folder, '.checkout.copies')
  // A process that was killed has left this copy.
  const oldCopy = join(copies, '1-1')
  shop.git('worktree', 'add', '--quiet', '--detach', oldCopy)
  const contents = await inWorkTree(shop.checkout, shop.git('rev-parse', 'HEAD'), async path => {
    // A single entry means that the old copy `1-1` was gone before the job began.
    expect(readdirSync(copies)).toHaveLength(1)
    expect(readlinkSync(join(path, 'near'))).toBe('a.ts')
    return ['a.ts', 'link', 'library/README.md'].map(file => readFileSync(join(path, file), 'utf8'))
  })
  // The text of `link` is its own target, so in the copy it is a plain file and reading it doesn't
  // reach the real `/etc/passwd`. `a.ts` has the committed text, not the half-written one.
  expect(contents).toEqual(['committed\n', '/etc/passwd', 'A shop\n'])

  // The copy is made inside the callback of `hold`. If it had to wait until the hold ends, neither
  // would finish.
  const whileInUse = await hold(shop.stage(1), {}, () =>
    inWorkTree(shop.checkout, 'main', async path => readdirSync(path)),
  )
  expect(whileInUse).toContain('a.ts')

  // Git keeps its own list of work trees besides the folders. One line is left, that of the
  // checkout itself, so the copies were taken off that list too.
  expect([existsSync(copies), shop.git('worktree', 'list').split('\n').length]).toEqual([false, 1])
  await expect(inWorkTree(shop.checkout, 'gone', async () => {})).rejects.toThrow(
    'gone isn’t in ~/Plovin/shop anymore.',
  )
})
