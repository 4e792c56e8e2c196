// A merge comes out as it would in the folder itself, whatever the repository has set up there.

import { chmodSync, cpSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Env } from '../../core/platform'
import { type GitProject, gitProject, workTree } from '../for-tests'
import { mergeHere } from './merge-here'
import { lockedGit } from './queue'

/** Merges "other" into the branch that is checked out. */
const mergeOther = ({ checkout }: Pick<GitProject, 'checkout'>, env: Env = {}) =>
  lockedGit(checkout, handle => mergeHere(handle, 'other', 'other', ['Merge other']), {
    env: { ...process.env, ...env },
  })

/** "main", which is checked out, and "other" have changed the same line of it. */
function changeOnBoth(shop: GitProject, file: string) {
  shop.commit(file, 'one\n')
  // The branch has to start between the two commits: "one" is then the common ancestor, and "ours"
  // and "theirs" are both changes to it.
  shop.git('branch', 'other')
  shop.commit(file, 'ours\n')
  shop.git('switch', '--quiet', 'other')
  shop.commit(file, 'theirs\n')
  shop.git('switch', '--quiet', 'main')
}

/** Answers how the repository's settings name the program. */
function addProgram(shop: GitProject, text: string): string {
  shop.write('tools/program', `#!/bin/sh\n${text}\n`)
  chmodSync(join(shop.path, 'tools/program'), 0o755)
  // The path is relative, so git finds the program only where it runs with the repository's files
  // around it.
  return './tools/program'
}

test('a submodule that both sides have moved on ends where the newer side has it', async () => {
  const shop = gitProject()
  const { git } = shop
  const source = shop.colleague().path
  // Git refuses to clone a submodule from a local path unless this protocol is allowed.
  git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', source, 'libs/part')
  git('commit', '--quiet', '--message', 'Add a part')
  git('branch', 'other')
  const part = workTree(join(shop.path, 'libs/part'))
  // Switching branches in the outer repository leaves the submodule's folder where it is. The
  // second call therefore commits on top of the first: "main" records the first new commit,
  // "other" the second, and the second contains the first.
  const moveOn = () => {
    const author = ['-c', 'user.name=Ines', '-c', 'user.email=i@example.com']
    part.git(...author, 'commit', '-qm', 'More', '--allow-empty')
    git('commit', '--quiet', '--all', '--message', 'Newer part')
  }

  moveOn()
  git('switch', '--quiet', 'other')
  moveOn()
  git('switch', '--quiet', 'main')

  expect(await mergeOther(shop)).toMatchObject({ code: 0 })
  expect(git('rev-parse', 'HEAD:libs/part')).toBe(part.git('rev-parse', 'HEAD'))
})

test('a program that merges files has the repository around it, and what is committed meanwhile stays', async () => {
  const shop = gitProject()
  // The program runs again when the merge is repeated. Without this check it would commit each
  // time, and the folder could never be moved forward to the outcome.
  const hasCommitted = 'git -C "$FOLDER" log --format=%s | grep -q Meanwhile'
  const commit = 'git -C "$FOLDER" commit --quiet --allow-empty --message Meanwhile'
  // Git tells a merge program through its environment which repository and index it works on.
  // These variables are unset, so that the commit goes to the folder and not to the work tree of
  // the merge.
  const program = addProgram(
    shop,
    `unset $(git rev-parse --local-env-vars)\n${hasCommitted} || ${commit}\ncat "$2" >> "$1"`,
  )

  // %A is our version and also the file that git reads the result from, %B is theirs. Appending
  // one to the other gives "ours", then "theirs".
  shop.git('config', 'merge.both.driver', `${program} %A %B`)
  shop.commit('.gitattributes', '*.list merge=both\n')
  changeOnBoth(shop, 'a.list')

  expect(await mergeOther(shop, { FOLDER: shop.path })).toMatchObject({ code: 0 })
  expect(shop.read('a.list')).toBe('ours\ntheirs\n')
  // The newest comes first: the merge was done again on top of the commit that came in between.
  expect(shop.subjects('main').slice(0, 2)).toEqual(['Merge other', 'Meanwhile'])
})

test('the repository’s own hooks have their say in a merge, with its files and packages around them', async () => {
  const shop = gitProject()
  const hook = (name: string, text: string) => {
    shop.write(`.husky/${name}`, `#!/bin/sh\n${text}\n`)
    chmodSync(join(shop.path, '.husky', name), 0o755)
  }

  shop.git('config', 'core.hooksPath', '.husky')
  shop.write('node_modules/ticket/index.js', 'module.exports = "SHOP-1"')
  // This needs both the packages and the committed sign.js in the folder where the hook runs. With
  // "node -e", the first argument after the code is process.argv[1], here the file with the commit
  // message.
  shop.write('node_modules/.bin/sign', '#!/bin/sh\nnode -e "require(\'./sign.js\')" "$1"\n')
  chmodSync(join(shop.path, 'node_modules/.bin/sign'), 0o755)
  // With its slash at the end, the rule covers a folder but not a link of that name.
  shop.commit('.gitignore', 'node_modules/\n')
  shop.commit(
    'sign.js',
    'require("fs").appendFileSync(process.argv[1], "\\n\\nTicket: " + require("ticket"))',
  )

  shop.git('branch', 'other')
  shop.commit('a.txt', 'ours')
  shop.git('switch', '--quiet', 'other')
  shop.commit('b.txt', 'theirs')
  shop.git('switch', '--quiet', 'main')
  const before = shop.git('rev-parse', 'HEAD')

  // The hook fails in any case, but gives its message only if the merged b.txt is there. The
  // message below thus shows that the hook saw the outcome of the merge.
  hook('pre-merge-commit', 'test -f b.txt && echo "Not on a Friday" >&2; exit 1')
  expect(await mergeOther(shop)).toMatchObject({
    code: 1,
    conflicts: [],
    stderr: expect.stringMatching(/^Not on a/),
  })
  expect(shop.git('rev-parse', 'HEAD')).toBe(before)

  // This would also commit the link to the packages, if nothing but .gitignore excluded it. The
  // diff below has to name b.txt alone.
  hook('pre-merge-commit', 'git add --all')
  hook('commit-msg', 'PATH="node_modules/.bin:$PATH" sign "$1"')
  // Git runs this hook for a fast-forward, too. One line with the path of the folder shows that it
  // ran once, and there.
  hook('post-merge', 'pwd >> "$(dirname "$0")/merged"')

  expect(await mergeOther(shop)).toMatchObject({ code: 0 })
  expect(shop.git('log', '-1', '--format=%B')).toBe('Merge other\n\nTicket: SHOP-1')
  expect(shop.git('diff', '--name-only', before, 'HEAD')).toBe('b.txt')
  expect(shop.read('.husky/merged')).toBe(`${shop.path}\n`)
  // Removing the spare work tree must take away the link to the packages, not what it points to.
  expect(shop.read('node_modules/ticket/index.js')).toContain('SHOP-1')
})

test('a branch that somebody switches to meanwhile doesn’t get the merge', async () => {
  const shop = gitProject()
  const switchAway = 'git -C "$FOLDER" switch --quiet --create mine'
  // The program leaves our version as it is and succeeds, so the merge itself works out. Only the
  // branch of the folder has changed when the outcome is to arrive.
  shop.git(
    'config',
    'merge.both.driver',
    addProgram(shop, `unset $(git rev-parse --local-env-vars)\n${switchAway}`),
  )
  shop.commit('.gitattributes', '*.list merge=both\n')
  changeOnBoth(shop, 'a.list')

  await expect(mergeOther(shop, { FOLDER: shop.path })).rejects.toThrow(
    'was switched to mine meanwhile. Retry.',
  )
  // "mine" was created from "main", so equal histories show that neither of them got the merge.
  expect(shop.subjects('mine')).toEqual(shop.subjects('main'))
})

test('conflicts are named where the repository’s own program writes all files, and the disk names another owner', async () => {
  const shop = gitProject()
  const program = addProgram(shop, 'cat')
  for (const step of ['clean', 'smudge']) shop.git('config', `filter.own.${step}`, program)
  // For a required filter, git takes a failure as an error instead of using the content
  // unfiltered. That includes a program it can't find.
  shop.git('config', 'filter.own.required', 'true')
  shop.commit('.gitattributes', '* filter=own\n')

  changeOnBoth(shop, 'a.list')

  const settings = join(shop.folder, 'settings')
  shop.git('config', '--file', settings, 'safe.directory', shop.path)
  // Git now treats each folder as somebody else's and works only in those that the settings name.
  // They name the checkout, but not the spare work tree.
  const env = { GIT_CONFIG_GLOBAL: settings, GIT_TEST_ASSUME_DIFFERENT_OWNER: '1' }
  expect(await mergeOther(shop, env)).toMatchObject({ code: 1, conflicts: ['a.list'] })
})

test('local changes come along in a work tree inside a bare repository', async () => {
  const shop = gitProject()
  shop.commit('a.list', '1\n2\n3\n4\n5\n')
  shop.git('branch', 'other')

  const bare = join(shop.folder, 'bare')
  cpSync(join(shop.path, '.git'), bare, { recursive: true })
  shop.git('-C', bare, 'config', 'core.bare', 'true')
  const path = join(bare, 'main')
  // The folder is called "main" but starts on "other", which gets its commit before the switch.
  shop.git('-C', bare, 'worktree', 'add', '--quiet', path, 'other')

  const own = workTree(path)
  own.commit('a.list', '1\n2\n3\n4\nfive\n')
  own.git('switch', '--quiet', 'main')
  // This change to the first line isn't committed. The merge brings a change to the fifth, and
  // both have to be in the file afterwards.
  own.write('a.list', 'one\n2\n3\n4\n5\n')

  expect(await mergeOther({ checkout: { path, display: path } })).toMatchObject({ code: 0 })
  expect(own.read('a.list')).toBe('one\n2\n3\n4\nfive\n')
})

test('a process that was killed while it cleared the place beside keeps nobody from a branch', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', 'other')
  const place = join(shop.path, '.git/plovin/beside')
  shop.git('worktree', 'add', '--quiet', '--no-checkout', place, 'main')
  // Git still has the work tree on its list, with "main" checked out there, and refuses to check
  // out the same branch twice.
  rmSync(place, { recursive: true })

  // "other" is merged into itself, which changes no commit. What counts is that the stale entry is
  // gone afterwards, so that the switch to "main" works.
  expect(await mergeOther(shop)).toMatchObject({ code: 0 })
  shop.git('switch', '--quiet', 'main')
  expect(shop.branch()).toBe('main')
})
