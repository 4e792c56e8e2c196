// What a person has in the checkout, committed or not, outlives everything that the application does there.

import {
  chmodSync,
  closeSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { nameUntilWhole } from '../../../common/node/replace-file'
import { hold } from '../checkout/hold'
import { moveOutOfTheWay } from '../checkout/out-of-the-way'
import { lockedGit } from '../checkout/queue'
import { changedFiles } from '../commands/changed-files'
import { type GitProject, gitProject, replaceGit, startAnew } from '../for-tests'
import { noteApproved, ownWork } from '../phase-branches/own-work'
import { commitFiles, commitStage, commitStageFile } from './commit'
import { enterStage } from './enter'
import { landCommitOnBase } from './land'
import { mergeStage } from './merge'
import { noteOf } from './notes'

/** The branch of stage 1. */
const BRANCH = 'plovin/stage-01-premise'
/**
 * The empty last entry gives the text a final newline. Tests change "one" on one side and "five"
 * on the other. The three untouched lines between them keep the two edits apart, so git can merge
 * them without a conflict.
 */
const LINES = ['one', 'two', 'three', 'four', 'five', ''].join('\n')

/** The stage's branch has another last line of the list. The folder, which is on "main", has another first one. */
function changeOnBoth() {
  const shop = gitProject()
  shop.commit('list.txt', LINES)
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('list.txt', LINES.replace('five', 'FIVE'))
  shop.git('switch', '--quiet', 'main')
  // This edit isn’t committed, and the same file differs between "main" and the stage’s branch.
  // Git alone refuses to switch then, so the change has to be taken out of the folder first and
  // merged back afterwards.
  shop.write('list.txt', LINES.replace('one', 'ONE'))
  return shop
}

const wording = { subject: 'docs: the spec' }

test('uncommitted changes come along to another branch, staged ones staged', async () => {
  const shop = gitProject()
  shop.commit('list.txt', LINES)
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('list.txt', LINES.replace('five', 'FIVE'))
  // The file goes into the branch’s last commit by amending it. The branch therefore tracks it,
  // while "main" has never had it.
  shop.write('same.txt', 'same\n')
  shop.git('add', '--all')
  shop.git('commit', '--quiet', '--amend', '--no-edit')

  shop.git('switch', '--quiet', 'main')
  shop.write('list.txt', LINES.replace('one', 'ONE'))
  // Untracked here, but with the same content that the branch tracks. After the switch nothing
  // differs, which is why the expected status doesn’t name this file and why no “.recovered” copy
  // of it appears.
  shop.write('same.txt', 'same\n')
  shop.write('naïve idea.txt', 'mine\n')
  shop.write('staged.txt', 'mine\n')
  shop.git('add', 'staged.txt')

  await enterStage(shop.stage(1))
  expect(shop.branch()).toBe(BRANCH)
  expect(shop.read('list.txt')).toBe(LINES.replace('one', 'ONE').replace('five', 'FIVE'))
  // With "-z" git separates the entries by NUL and prints the paths as they are. Without it, the
  // name with the umlaut and the space would come in quotes with escaped bytes. Sorting goes by
  // character code: a space comes before "?", and that before "A".
  expect(shop.git('status', '--porcelain', '-z').split('\0').filter(Boolean).toSorted()).toEqual([
    ' M list.txt',
    '?? naïve idea.txt',
    'A  staged.txt',
  ])
  expect(shop.git('stash', 'list')).toBe('')
})

test('of changes that don’t all go with the branch, the others come along, and the rest lies beside the branch’s files', async () => {
  const shop = gitProject()
  // The user already has a stash of their own before the switch. Whatever the application stashes
  // on its way goes on top of this one, so it has to drop its own entry and not simply empty the
  // list.
  shop.write('README.md', 'An older idea\n')
  shop.git('stash')
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('README.md', 'A spec\n')
  shop.git('switch', '--quiet', 'main')
  shop.write('README.md', 'Mine\n')
  shop.write('new.txt', 'mine\n')

  expect(await enterStage(shop.stage(1))).toBe(BRANCH)
  const error = `Switched to ${BRANCH}. README.md has changed there, too: yours is beside it in ~/Plovin/shop, with “.recovered” in its name.`
  expect(noteOf('p1', 1)).toEqual({ error, busy: null })
  // README.md itself isn’t in the status: the folder has the branch’s version of it. The user’s
  // version is an untracked file beside it, and new.txt came along because the branch has nothing
  // in its place.
  expect([shop.branch(), shop.status()]).toEqual([BRANCH, '?? README.md.recovered\n?? new.txt'])
  expect(['README.md', 'README.md.recovered', 'new.txt'].map(shop.read)).toEqual([
    'A spec\n',
    'Mine\n',
    'mine\n',
  ])
  expect(shop.git('stash', 'list').split('\n')).toHaveLength(1)

  // The recovered file stays on this computer.
  await commitStage(shop.stage(1), wording)
  expect(shop.git('ls-files')).not.toContain('recovered')
})

test('a change for which no place is left stays in the stash alone, and the others are back', async () => {
  const shop = gitProject()
  // Nothing can be added to such a long name.
  const long = `${'x'.repeat(250)}.md`
  shop.git('switch', '--quiet', '--create', BRANCH)
  // The name has 253 characters. With “.recovered” it would have 263, and common file systems end
  // at 255. So the copy beside the file, which works for README.md, can’t be made here, and the
  // stash has to keep its entry.
  shop.write(long, 'Theirs\n')
  shop.commit('README.md', 'A spec\n')
  shop.git('switch', '--quiet', 'main')
  for (const path of [long, 'README.md', 'new.txt']) shop.write(path, 'Mine\n')

  expect(await enterStage(shop.stage(1))).toBe(BRANCH)
  const { error } = noteOf('p1', 1)
  expect(error).toContain('README.md has changed there, too: yours is beside it in ~/Plovin/shop')
  expect(error).toContain(`${long} has changed there, too: yours is kept in git stash (~/Plovin/shop).`)
  expect(['README.md.recovered', 'new.txt'].map(shop.read)).toEqual(['Mine\n', 'Mine\n'])
  // The path is looked up in the tree of the stash commit itself. The file is untracked on "main",
  // and "git stash --include-untracked" would have put it into a third parent, where this lookup
  // doesn’t find it.
  expect(shop.git('cat-file', 'blob', `stash:${long}`)).toBe('Mine')
})

test('what is saved while the branch changes stays, and what was there before lies beside it', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('README.md', 'A spec\n')
  shop.git('switch', '--quiet', 'main')
  shop.write('README.md', 'Mine\n')
  // This saves the file as an editor would in that moment.
  const hook = '.git/hooks/post-checkout'
  shop.write(hook, '#!/bin/sh\necho "Saved meanwhile" > README.md\n')
  // Git skips a hook that isn’t executable. It runs post-checkout once the branch’s files are in
  // the folder, so this save falls between the switch and the return of the user’s changes.
  chmodSync(join(shop.path, hook), 0o755)

  await enterStage(shop.stage(1))
  expect([shop.read('README.md'), shop.read('README.md.recovered')]).toEqual(['Saved meanwhile\n', 'Mine\n'])
})

// The two rows differ in when the newer save arrives. Before "reset --merge" it still counts as
// the user’s change and is merged: "newer" from the folder, "FIVE" from the branch. Before "stash
// pop" the switch is over, so the file stays exactly as it was saved, with "five", and the user is
// told about the older version.
test.each([
  [
    'before the changes are out of the folder',
    'reset --merge',
    LINES.replace('one', 'newer').replace('five', 'FIVE'),
    '',
  ],
  ['before they come back', 'stash pop', LINES.replace('one', 'newer'), 'list.txt has changed there, too'],
])('what is saved %s isn’t thrown away', async (_, gitCommand, content, error) => {
  const shop = changeOnBoth()
  const saved = join(shop.folder, 'saved')
  writeFileSync(saved, LINES.replace('one', 'newer'))
  // The script stands in for git and looks at the arguments of a call. At the given command it
  // moves the prepared file into the folder, which it takes from the second argument, and then
  // runs the real git. A further match does nothing, since the prepared file is gone by then.
  const env = replaceGit(
    shop,
    `case "$*" in *"${gitCommand}"*) mv '${saved}' "$2/list.txt" 2> /dev/null ;; esac
exec git "$@"`,
  )
  await enterStage(shop.stage(1), { env })
  // A switch without trouble leaves null as the error, and "toContain" needs a string.
  expect(noteOf('p1', 1).error ?? '').toContain(error)
  expect(shop.read('list.txt')).toBe(content)
})

test('a deleted file that a program writes anew while the changes leave the folder stops nothing', async () => {
  const shop = gitProject()
  shop.commit('cache.db', 'old\n')
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('same.txt', 'same\n')
  shop.git('switch', '--quiet', 'main')
  // An untracked file where the branch has a tracked one is in the way of the switch. It makes the
  // changes leave the folder, and the wrapper below waits for the "reset --merge" of that step.
  shop.write('same.txt', 'same\n')
  rmSync(join(shop.path, 'cache.db'))

  const saved = join(shop.folder, 'saved')
  writeFileSync(saved, 'newer\n')
  const env = replaceGit(
    shop,
    `case "$*" in *"reset --merge"*) mv '${saved}' "$2/cache.db" 2> /dev/null ;; esac
exec git "$@"`,
  )
  await enterStage(shop.stage(1), { env })
  // The user’s change was the deletion of cache.db. The file that the program wrote meanwhile wins
  // over it, so git shows the file as modified and not as deleted.
  expect([shop.branch(), shop.read('cache.db'), shop.status()]).toEqual([BRANCH, 'newer\n', ' M cache.db'])
})

test('changes on their way that git has thrown away since keep nobody out of the folder', async () => {
  const shop = gitProject()
  // Forty digits have the form of a commit id, but no commit in this repository has this one. The
  // note then points to nothing that could be brought back, and entering the stage has to go on
  // regardless.
  shop.write('.git/plovin/stashed', '1'.repeat(40))
  expect(await enterStage(shop.stage(1))).toBe(BRANCH)
})

test('what the user is resolving after the application was killed is theirs', async () => {
  const shop = gitProject()
  shop.write('README.md', 'Mine\n')
  shop.git('stash')
  // The application notes this before it changes the branch.
  shop.write('.git/plovin/stashed', shop.git('rev-parse', 'stash'))
  shop.commit('README.md', 'Ours\n')

  // "git stash pop" ends with an error when it runs into a conflict, and it keeps the stash entry
  // in that case. The helper turns the error into an exception.
  expect(() => shop.git('stash', 'pop')).toThrow()
  shop.write('README.md', 'An hour of resolving\n')
  await expect(enterStage(shop.stage(1))).rejects.toThrow('README.md has conflicts')
  // Two things must hold: the half-resolved file is as the user left it, and the stash still has
  // their first version. Bringing back the noted changes by force would have broken the first, and
  // dropping the entry the second.
  expect([shop.read('README.md'), shop.at('stash', 'README.md')]).toEqual(['An hour of resolving\n', 'Mine'])
})

type Change = (shop: GitProject) => void

/**
 * The pattern "keys" fits a file as well as a folder, and "keys.txt" has no slash, so it also
 * applies inside "list". Git lists no ignored file as untracked, so the rows expect just "??
 * .gitignore" with question marks. Their own file must be checked by reading it.
 */
const ignore: Change = shop => shop.write('.gitignore', 'keys\nkeys.txt\n')

/** What the user has put where the repository has a file or a folder: its name, the change, the path, and what git then shows. */
const inPlaceOfFiles: [name: string, change: Change, path: string, status: string][] = [
  [
    'a file with keys that has just been taken out of the repository',
    shop => shop.git('rm', '--quiet', '--cached', 'keys.txt'),
    'keys.txt',
    'D  keys.txt\n M list.txt\n?? .gitignore',
  ],
  [
    'an ignored file in a folder that was a file',
    shop => {
      // The file has to go before a folder can have its name. Git then sees the tracked "list" as
      // deleted, and the ignored file inside the new folder appears nowhere in the status.
      rmSync(join(shop.path, 'list'))
      mkdirSync(join(shop.path, 'list'))
    },
    'list/keys.txt',
    'D  list\n M list.txt\n?? .gitignore',
  ],
  [
    'an ignored file that was a folder',
    shop => shop.git('rm', '--quiet', '-r', 'keys'),
    'keys',
    ' D keys/one.txt\n M list.txt\n?? .gitignore',
  ],
  [
    'a repository that was a file',
    shop => {
      rmSync(join(shop.path, 'list'))
      // The folder now has a repository of its own inside. Git reports this as a change of type,
      // "T", and says nothing of the files in it, so a change to its README.md can’t be noticed
      // from outside.
      shop.git('clone', '--quiet', shop.remote.path, 'list')
    },
    'list/README.md',
    ' T list\n M list.txt\n?? .gitignore',
  ],
]

test.each(inPlaceOfFiles)('%s outlives a switch', async (_, change, path, status) => {
  const shop = gitProject()
  for (const file of ['keys.txt', 'keys/one.txt', 'list']) shop.write(file, 'old\n')
  shop.commit('list.txt', LINES)
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('list.txt', LINES.replace('five', 'FIVE'))
  shop.git('switch', '--quiet', 'main')
  // The branch has another version of this file, so a plain switch isn’t enough in these cases:
  // changes have to leave the folder and come back. That is the step in which the file under test
  // could get lost.
  shop.write('list.txt', LINES.replace('one', 'ONE'))
  ignore(shop)
  change(shop)
  // Written after the change, which has made room at this path. In the row with the "keys" folder,
  // for instance, a file can have that name only once "git rm -r" has removed the folder.
  shop.write(path, 'mine\n')

  await enterStage(shop.stage(1))
  expect([shop.branch(), shop.read(path), shop.status()]).toEqual([BRANCH, 'mine\n', status])
})

test('changes that git fails to move are all there afterwards, and what was staged is staged', async () => {
  const shop = gitProject()
  shop.git('config', 'filter.large.clean', 'cat')
  // A required filter that fails makes git’s command fail. Otherwise git would just go on with the
  // unfiltered content. The smudge command set below, "grep -v old", prints no line for the
  // content "old" and ends with an error, so git can’t write the committed z.bin into the folder.
  shop.git('config', 'filter.large.required', 'true')
  shop.write('.gitattributes', '*.bin filter=large\n')
  shop.write('z.bin', 'old\n')

  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('README.md', 'A spec\n')
  shop.git('switch', '--quiet', '--create', 'idea')
  shop.commit('README.md', 'Another\n')

  // From now on the filter fails, as one does whose server has lost the file.
  shop.git('config', 'filter.large.smudge', 'grep -v old')
  shop.write('README.md', 'Staged\n')
  shop.git('add', 'README.md')
  // README.md now has three versions: the committed one, the staged one and this one. An attempt
  // to restore the folder that knows only the files would lose the staged version, which is why
  // the index is checked separately below.
  for (const path of ['README.md', 'new.txt', 'z.bin']) shop.write(path, 'mine\n')
  const before = shop.status()

  await expect(enterStage(shop.stage(1))).rejects.toThrow('Commit them, then retry.')
  expect([shop.branch(), shop.status(), shop.git('stash', 'list')]).toEqual(['idea', before, ''])
  // A path after a colon without a commit names the version in the index. The folder’s file has
  // "mine" at this moment, so the status alone wouldn’t prove that the staged text is back.
  expect(shop.git('show', ':README.md')).toBe('Staged')
  expect(['README.md', 'new.txt', 'z.bin'].map(shop.read)).toEqual(['mine\n', 'mine\n', 'mine\n'])
})

/** Writes so many files that a command line can't hold their paths. Answers the folder in which they lie. */
function writeMany(shop: GitProject, folder: string): string {
  // A part has 240 characters, below the usual limit of 255 for a name. Fourteen of them with
  // their slashes make 3,374 characters, and 700 such paths about 2.4 million. That is more than a
  // command line on Linux usually holds, so paths have to reach git in another way.
  const path = join(shop.path, folder, ...Array.from({ length: 14 }, () => 'x'.repeat(240)))
  mkdirSync(path, { recursive: true })
  for (let file = 0; file < 700; file++) writeFileSync(join(path, `${file}.txt`), '')
  return path
}

test('thousands of new files come along, also after a crash', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('same.txt', 'same\n')
  shop.git('switch', '--quiet', 'main')
  shop.write('same.txt', 'same\n')
  const folder = writeMany(shop, 'library')
  // A process that was stopped between two branches has left these.
  writeMany(shop, '.git/plovin/aside/.vask/design')

  await enterStage(shop.stage(1))
  expect([shop.branch(), shop.status()]).toEqual([BRANCH, '?? .vask/\n?? library/'])
  // Git sums up an untracked folder in one line, so the status can’t tell whether files are
  // missing from it. They are counted instead, in the new folder and in the one that was brought
  // back from ".git/plovin/aside".
  expect([folder, folder.replace('library', '.vask/design')].map(path => readdirSync(path).length)).toEqual([
    700, 700,
  ])
})

test('thousands of a stage’s files are committed, and what the user has staged isn’t', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(4))
  writeMany(shop, '.vask/design')
  await shop.handToAgent()
  shop.write('mine.ts', '')
  shop.git('add', 'mine.ts')
  await commitStage(shop.stage(4), wording)
  // None of the 700 files is in the status, so they are committed. The letter "A" in the first
  // column shows that mine.ts is still staged and didn’t slip into that commit.
  expect([noteOf('p1', 4).error, shop.status()]).toEqual([null, 'A  mine.ts'])
})

test('a log that a server writes all the time stays whole, and keeps nobody from another branch', async () => {
  const shop = changeOnBoth()
  const log = join(shop.path, 'server.log')
  // The server keeps the file open, as a running process would. If the file were moved away and
  // written anew, the server would go on writing into the old one, and its later lines would be
  // lost to whoever reads the log.
  const file = openSync(log, 'a')
  const server = setInterval(() => writeSync(file, '.'), 3)
  // The inode number tells whether it is still the same file. A copy with the same name and
  // content would have another number.
  const { ino } = statSync(log)

  // The timer has to stop before the file is closed, or it would write to a closed descriptor.
  // "finally" does this also when entering the stage fails.
  await enterStage(shop.stage(1)).finally(() => clearInterval(server))
  closeSync(file)
  expect([statSync(log).ino, shop.read('list.txt')]).toEqual([
    ino,
    LINES.replace('one', 'ONE').replace('five', 'FIVE'),
  ])
})

test('half-done work in a submodule outlives a switch, whatever git is told to do with it', async () => {
  const shop = gitProject()
  const library = shop.colleague()
  // Git refuses to clone a submodule from a local path unless this protocol is allowed for the
  // call.
  shop.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', library.path, 'library')
  shop.git('commit', '--quiet', '--message', 'Use the library')
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.commit('README.md', 'A spec\n')
  shop.git('switch', '--quiet', 'main')
  // With this setting, commands such as switch and reset also go into submodules, where they could
  // overwrite uncommitted work. The edit of README.md below collides with the branch, so more than
  // a plain switch is needed.
  shop.git('config', 'submodule.recurse', 'true')
  shop.write('README.md', 'Mine\n')
  shop.write('library/README.md', 'half-done\n')

  await enterStage(shop.stage(1))
  expect([shop.branch(), shop.read('library/README.md')]).toEqual([BRANCH, 'half-done\n'])
  expect(shop.read('README.md.recovered')).toBe('Mine\n')
})

test('a merge leaves no conflicts in the user’s files, also when git is told to put them aside', async () => {
  const shop = gitProject()
  // With this setting "git merge" stashes local changes itself and applies them afterwards, which
  // leaves conflict markers in the file when both sides differ. The expected result has none:
  // README.md is as merged, and the user’s version lies beside it.
  shop.git('config', 'merge.autoStash', 'true')
  await enterStage(shop.stage(7))
  shop.make('README.md', 'Ours\n')
  await commitStage(shop.stage(7), wording)
  shop.git('switch', '--quiet', 'main')
  shop.write('README.md', 'Mine\n')
  shop.approve(7)

  await mergeStage(shop.stage(7))
  expect(noteOf('p1', 7).error).toContain('README.md has changed there, too')
  expect([shop.status(), shop.read('README.md'), shop.read('README.md.recovered')]).toEqual([
    '?? README.md.recovered',
    'Ours\n',
    'Mine\n',
  ])
})

test('a new file in a folder that was a file outlives a merge which other changes are in the way of', async () => {
  const shop = gitProject()
  shop.make('list', 'old\n')
  shop.commit('list.txt', LINES)
  shop.git('push', '--quiet')
  await enterStage(shop.stage(7))
  shop.make('list.txt', LINES.replace('five', 'FIVE'))
  await commitStage(shop.stage(7), wording)
  shop.git('switch', '--quiet', 'main')
  shop.make('list.txt', LINES.replace('one', 'ONE'))
  // The file is on the base branch, so its place is now taken by a folder with an untracked file.
  // The edit of list.txt touches another line than the stage’s does. Both have to survive the same
  // merge, in which the changes make way.
  rmSync(join(shop.path, 'list'))
  shop.write('list/new.txt', 'mine\n')
  shop.approve(7)

  await mergeStage(shop.stage(7))
  expect([noteOf('p1', 7).error, shop.read('list/new.txt')]).toEqual([null, 'mine\n'])
  expect(shop.read('list.txt')).toBe(LINES.replace('one', 'ONE').replace('five', 'FIVE'))
})

test('an approval leaves the user on their own branch, and keeps what they have written into the document', async () => {
  const shop = gitProject()
  const path = '.vask/specs/SPEC.md'
  const approved = 'as approved\n'
  await commitStageFile(shop.stage(1), wording, { path, content: approved })
  shop.write(path, 'an hour of my own words\n')
  shop.approve(1, await noteApproved(shop.stage(1), []))

  // The approved content is passed along, since the folder has other text in this document by now.
  // It is what must reach the remote’s "main", whatever the user has written since.
  await mergeStage(shop.stage(1), { files: [{ path, content: approved }] })
  expect([noteOf('p1', 1).error, shop.remote.at('main', path)]).toEqual([null, 'as approved'])
  // The parent of the branch’s last commit has the user’s own words. They are committed before the
  // approved text is put on top, so they stay in the history although the base branch’s files
  // don’t have them.
  expect(shop.at(`${BRANCH}~1`, path)).toBe('an hour of my own words')

  await enterStage(shop.stage(2))
  await commitStageFile(shop.stage(2), wording, { path: '.vask/specs/PRODUCT.md', content: 'a list\n' })
  shop.git('switch', '--quiet', '--create', 'idea', 'main')
  shop.write('idea.ts', 'half-done\n')
  shop.approve(2)

  await mergeStage(shop.stage(2))
  expect([noteOf('p1', 2).error, shop.remote.at('main', '.vask/specs/PRODUCT.md')]).toEqual([null, 'a list'])
  // The merge goes to "main" while another branch is checked out. Neither that branch nor its
  // untracked file takes part.
  expect([shop.branch(), shop.status()]).toEqual(['idea', '?? idea.ts'])
})

test.each<[string, (shop: GitProject) => Promise<unknown>]>([
  [
    'by the user',
    async shop => {
      shop.approve(9, await noteApproved(shop.stage(9), []))
      await mergeStage(shop.stage(9))
    },
  ],
  [
    'by a colleague',
    async shop => {
      shop.approve(9)
      await mergeStage(shop.stage(9))
    },
  ],
])(
  'what lies in the folder when a stage is approved %s stays there, and off the remote',
  async (_, approve) => {
    const shop = gitProject()
    await commitStage(shop.stage(9), wording, { paths: [] })
    shop.write('README.md', 'half written\n')
    shop.write('salaries.txt', 'nobody’s business\n')
    shop.write('staged.ts', 'tried out\n')
    shop.git('add', 'staged.ts')
    const status = shop.status()

    await approve(shop)
    expect([noteOf('p1', 9).error, shop.status(), shop.read('README.md')]).toEqual([
      null,
      status,
      'half written\n',
    ])
    // "--all" covers the branches of the remote, not just "main". A single subject means that no
    // commit with the user’s files has arrived on one of them.
    expect(shop.remote.git('log', '--all', '--format=%s')).toBe('Change README.md')
  },
)

test('a file that goes while git looks at the folder stops nothing', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(7))
  shop.make('a.ts', '')
  // git adds the files only once the one that has gone is excluded.
  const env = replaceGit(
    shop,
    `case "$*" in *" add --all "*) ;; *) exec git "$@" ;; esac
cat > "$0.in"
grep -qa 'exclude,literal)shop.db-journal' "$0.in" && exec git "$@" < "$0.in"
echo "fatal: unable to stat 'shop.db-journal': No such file or directory" >&2
exit 128`,
  )
  // The wrapper answers "add --all" with an error until the list on its standard input excludes
  // the file that has gone. So the commit succeeds only if the path is read from git’s message and
  // the call is repeated without it. The input is saved to a file because it can be read just
  // once, and both grep and git need it.
  await commitStage(shop.stage(7), wording, { env })
  // The empty text for a.ts is its committed content, and the empty status shows that nothing was
  // left out.
  expect([noteOf('p1', 7).error, shop.at('HEAD', 'a.ts'), shop.status()]).toEqual([null, '', ''])
})

test('a file that git ignores is overwritten neither by a switch nor by a merge', async () => {
  const shop = gitProject()
  shop.commit('.gitignore', '.env\n')
  shop.git('switch', '--quiet', '--create', BRANCH)
  shop.write('.env', 'KEY=theirs\n')
  shop.git('add', '--force', '.env')
  shop.git('commit', '--quiet', '--message', 'Oops')
  shop.git('switch', '--quiet', 'main')
  shop.write('.env', 'KEY=mine\n')

  // Git treats ignored files as expendable: by default a switch or a merge replaces them without
  // asking. Here both have to refuse instead, since no stash or commit has a copy of such a file.
  await expect(enterStage(shop.stage(1))).rejects.toThrow(
    `Couldn’t switch to ${BRANCH}: The following untracked working tree files would be overwritten by checkout: .env`,
  )
  shop.approve(1, await noteApproved(shop.stage(1), await ownWork(shop.stage(1))))
  await mergeStage(shop.stage(1))
  expect(noteOf('p1', 1).error).toBe(
    'The merge would overwrite .env, which git ignores in ~/Plovin/shop. Move it away, then retry.',
  )
  expect([shop.branch(), shop.read('.env')]).toEqual(['main', 'KEY=mine\n'])
})

test('a stage’s unfinished files follow it past every branch on the way, also after a crash', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(1))
  shop.write('.vask/specs/SPEC.md', 'approved\n')
  await commitStage(shop.stage(1), wording)
  shop.approve(1)
  await enterStage(shop.stage(2))
  shop.write('.vask/specs/features.json', '["search"]')
  shop.write('.vask/specs/PRODUCT.md', 'draft\n')
  shop.git('switch', '--quiet', 'main')
  shop.git('stash', 'list')

  await enterStage(shop.stage(2))
  expect(shop.branch()).toBe('plovin/stage-02-features')
  expect(shop.read('.vask/specs/features.json')).toBe('["search"]')

  // A process that was stopped between two branches has left the files there.
  mkdirSync(join(shop.path, '.git/plovin/aside/.vask/specs'), { recursive: true })
  for (const file of ['features.json', 'PRODUCT.md']) {
    renameSync(join(shop.path, '.vask/specs', file), join(shop.path, '.git/plovin/aside/.vask/specs', file))
  }
  // Of the two files set aside, this makes one collide. The place of features.json is free, so it
  // simply returns, while PRODUCT.md has newer text that stays, and the draft gets the name with
  // “.recovered”.
  shop.write('.vask/specs/PRODUCT.md', 'written since\n')
  await enterStage(shop.stage(2))
  expect(shop.read('.vask/specs/features.json')).toBe('["search"]')
  expect(shop.read('.vask/specs/PRODUCT.md')).toBe('written since\n')
  expect(shop.read('.vask/specs/PRODUCT.md.recovered')).toBe('draft\n')
})

test('a new file in a folder that was a file comes back from where it waits for the branch', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', 'idea')
  shop.commit('notes', 'old\n')
  rmSync(join(shop.path, 'notes'))
  shop.write('notes/a.md', 'mine\n')
  await lockedGit(shop.checkout, async handle => {
    // The call empties the folder of the changes and gives the function that brings them back. In
    // between, "notes" is the committed file again. The switch to "main" removes it, as that
    // branch has none, and only then can the folder "notes" return.
    const putBack = await moveOutOfTheWay(handle, await changedFiles(handle))
    expect(shop.status()).toBe('')
    shop.git('switch', '--quiet', 'main')
    await putBack()
  })
  expect([shop.read('notes/a.md'), shop.status()]).toEqual(['mine\n', '?? notes/'])
})

test('what is saved in a stage’s unfinished file while it waits for the branch stays', async () => {
  const shop = gitProject()
  const path = '.vask/specs/PRODUCT.md'
  await enterStage(shop.stage(2))
  shop.git('switch', '--quiet', 'main')
  shop.write(path, 'draft\n')
  // The hook is written after the switch to "main", so that it doesn’t run for that one. It has to
  // create the folder itself, because the draft is away at that moment and may have left none
  // behind.
  const hook = '.git/hooks/post-checkout'
  shop.write(hook, `#!/bin/sh\nmkdir -p .vask/specs\necho newer > ${path}\n`)
  chmodSync(join(shop.path, hook), 0o755)

  await enterStage(shop.stage(2))
  expect([shop.read(path), shop.read(`${path}.recovered`)]).toEqual(['newer\n', 'draft\n'])
})

test.each([
  'plovin/stage-{stage}-{slug}',
  // Git allows no such names, so the stages have others.
  '{slug}.lock',
])(
  'what somebody has changed in a stage’s documents stays on its branch when another stage takes the folder (%s)',
  async branchPattern => {
    const shop = gitProject({ branchPattern })
    await enterStage(shop.stage(4))
    shop.make('.vask/design/design.pen', '{"children":[]}')
    await commitStage(shop.stage(4), wording)
    shop.write('.vask/design/design.pen', '{"children":["by hand"]}')
    shop.write('notes.txt', 'mine\n')

    // The name of the branch left here matches one of the patterns that "keepDocuments" tries: the
    // user’s or the fallback. Stage 4 isn’t approved, so its changed document is committed on its
    // own branch. The file notes.txt isn’t among the stage’s documents and comes along. Git
    // accepts no branch name that ends with ".lock", so the second row works by the fallback.
    await enterStage(shop.stage(3))
    expect([shop.branch(), shop.status()]).toEqual(['plovin/stage-03-visual-identity', '?? notes.txt'])
    await enterStage(shop.stage(4))
    expect(shop.read('.vask/design/design.pen')).toContain('by hand')
    expect([shop.status(), shop.git('stash', 'list')]).toEqual(['?? notes.txt', ''])
  },
)

test('what somebody writes into an approved document isn’t approved with the next stage, though its branch is gone', async () => {
  const shop = gitProject({ deleteBranchAfterMerge: true })
  const path = '.vask/specs/DESIGN.md'
  await enterStage(shop.stage(4))
  await commitStageFile(shop.stage(4), wording, { path, content: 'approved\n' })
  shop.approve(4)
  await mergeStage(shop.stage(4))
  // Stage 4 is approved by now, and "keepDocuments" skips approved stages. So this text isn’t
  // committed for it, and it must stay an uncommitted change that neither stage 5 nor the remote
  // takes for approved.
  shop.write(path, 'half a thought\n')

  await enterStage(shop.stage(5))
  expect([shop.remote.at('main', path), shop.read(path)]).toEqual(['approved', 'half a thought\n'])
})

test('conflicts that nobody has resolved yet are no stage’s documents', async () => {
  const shop = gitProject()
  const path = '.vask/specs/DESIGN.md'
  await enterStage(shop.stage(4))
  await commitStageFile(shop.stage(4), wording, { path, content: 'one\n' })
  shop.write(path, 'mine\n')
  shop.git('stash')

  await commitStageFile(shop.stage(4), wording, { path, content: 'two\n' })
  expect(() => shop.git('stash', 'pop')).toThrow()

  await expect(enterStage(shop.stage(5))).rejects.toThrow('DESIGN.md has conflicts in ~/Plovin/shop')
  // "UU" means that both sides have changed the file and nobody has resolved it. A commit would
  // have ended that state and put the conflict markers into the document’s history.
  expect([shop.branch(), shop.status()]).toEqual(['plovin/stage-04-screen-flow', `UU ${path}`])
})

test('commits on a detached head get a branch before it is left', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--detach')
  // No branch has this commit. After a switch, just the reflog would still lead to it, and git
  // clears that up in time.
  shop.commit('trial.txt', 'mine\n')
  const commit = shop.git('rev-parse', 'HEAD')
  const lines: string[] = []

  await enterStage(shop.stage(1), { onLine: line => lines.push(line) })
  const newBranch = `plovin-kept-${commit.slice(0, 10)}`
  expect([shop.branch(), lines[0]]).toEqual([BRANCH, `git branch ${newBranch}`])
  // Git prints the branches that have the commit. A single name shows that the new branch keeps it
  // and that it didn’t get into the stage’s branch.
  expect(shop.git('branch', '--contains', commit).trim()).toBe(newBranch)
})

test.each([
  ['merge', ['merge', 'theirs']],
  ['rebase', ['rebase', 'theirs']],
  ['cherry-pick', ['cherry-pick', 'theirs']],
])('an unfinished %s of the user’s is neither committed nor given up', async (what, args) => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', 'theirs')
  shop.commit('README.md', 'Theirs\n')
  shop.git('switch', '--quiet', '--create', BRANCH, 'main')
  shop.commit('README.md', 'Ours\n')

  // Both branches have changed README.md since "main", so each of the three commands stops at a
  // conflict and leaves its own state in the repository, by which it can be told apart.
  expect(() => shop.git(...args)).toThrow()
  shop.write('README.md', 'half resolved\n')
  const before = [shop.status(), shop.git('rev-parse', 'HEAD')]

  const message = `A ${what} is unfinished in ~/Plovin/shop. Finish it there (“git ${what} --continue”) or abort it (“git ${what} --abort”), then retry.`
  // Committing and merging a stage don’t throw: they leave the message in the stage’s note.
  // Writing a single file and entering a stage reject with the same message. Callers have to look
  // in the right place.
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1).error).toBe(message)
  await expect(commitStageFile(shop.stage(1), wording, { path: 'a.md', content: '' })).rejects.toThrow(
    message,
  )
  await expect(enterStage(shop.stage(2))).rejects.toThrow(message)

  shop.approve(1)
  await mergeStage(shop.stage(1))
  expect(noteOf('p1', 1).error).toBe(message)
  expect([shop.status(), shop.git('rev-parse', 'HEAD')]).toEqual(before)
  expect(shop.read('README.md')).toBe('half resolved\n')
})

test('conflicts that a stash has left are not committed', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(7))
  shop.write('README.md', 'Mine\n')
  shop.git('stash')
  shop.commit('README.md', 'Ours\n')

  // Unlike a merge or a rebase, a popped stash leaves no unfinished operation behind, just
  // unmerged files in the index. There is nothing to continue or abort, so the message asks to
  // resolve the file.
  expect(() => shop.git('stash', 'pop')).toThrow()
  const message = 'README.md has conflicts in ~/Plovin/shop. Resolve them there, then retry.'
  await commitStage(shop.stage(7), wording)
  expect([noteOf('p1', 7).error, shop.subjects('HEAD')[0]]).toEqual([message, 'Change README.md'])
  await expect(enterStage(shop.stage(1))).rejects.toThrow(message)
})

test('a branch that can’t be read isn’t taken for one that isn’t there', async () => {
  const shop = gitProject()
  const branch = await enterStage(shop.stage(1))
  shop.commit('.vask/specs/SPEC.md', 'never pushed\n')
  shop.git('switch', '--quiet', 'main')

  const env = replaceGit(
    shop,
    `case "$*" in *for-each-ref*) echo "fatal: disk error" >&2; exit 128 ;; esac
exec git "$@"`,
  )
  const file = join(shop.path, '.git/refs/heads', branch)
  const tip = readFileSync(file)
  // An empty file in place of the branch’s commit id makes the branch unreadable, yet it still
  // exists. If it were taken for absent, a new branch of this name would replace it, and the
  // commit that was never pushed would belong to no branch.
  writeFileSync(file, '')

  await expect(enterStage(shop.stage(1), { env })).rejects.toThrow('disk error')
  writeFileSync(file, tip)
  await enterStage(shop.stage(1))
  expect(shop.read('.vask/specs/SPEC.md')).toBe('never pushed\n')
})

test('a repository that was moved or deleted is told, and the one around it is left alone', async () => {
  const shop = gitProject()
  renameSync(join(shop.path, '.git'), join(shop.folder, 'moved'))
  writeFileSync(join(shop.folder, 'other.txt'), '')
  // Git looks for a repository in the folders above when it finds none in the current one. With
  // this one around the checkout, a plain call would succeed and work on other files.
  shop.git('-C', shop.folder, 'init', '--quiet')
  const message = 'There is no repository in ~/Plovin/shop anymore: it was moved or deleted.'

  await expect(enterStage(shop.stage(1))).rejects.toThrow(message)
  // An empty ".git" folder is there but is no repository. So the answer now is git’s own message,
  // not the one about a repository that was moved or deleted.
  mkdirSync(join(shop.path, '.git'))
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1).error).toMatch(/^git can’t work in ~\/Plovin\/shop: not a git repository/)

  rmSync(shop.path, { recursive: true })
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1).error).toBe(message)
})

test('landing a fix brings the checkout back with its local changes', async () => {
  const shop = gitProject()
  const testing = shop.stage(7)
  await enterStage(testing)
  shop.commit('empty-cart.ts', 'fixed\n')
  const fix = shop.git('rev-parse', 'HEAD')
  shop.write('README.md', 'Mine\n')
  shop.write('new.txt', 'mine\n')

  const away = join(shop.folder, 'away.git')
  // With the remote gone, the commit can be copied but not pushed. The error names the push, so
  // the work had got that far, and the folder must be as it was in spite of the failure.
  renameSync(shop.remote.path, away)
  await expect(landCommitOnBase(testing, fix)).rejects.toThrow('Couldn’t push main: ')
  expect([shop.branch(), shop.read('new.txt')]).toEqual(['plovin/stage-07-testing', 'mine\n'])

  renameSync(away, shop.remote.path)
  // The copy from the first attempt has another id, so the ancestor check doesn’t find the commit
  // on the base branch. Picking it again gives an empty change, for which "copyToBase" answers
  // null. The push happens all the same and brings the earlier copy to the remote.
  const landedAs = await landCommitOnBase(testing, fix)
  expect(shop.remote.git('rev-parse', 'main')).toBe(landedAs)
  expect(shop.remote.at('main', 'empty-cart.ts')).toBe('fixed')
  expect([shop.branch(), shop.read('README.md'), shop.read('new.txt')]).toEqual([
    'plovin/stage-07-testing',
    'Mine\n',
    'mine\n',
  ])
  // The base branch has it by now, though not as the same commit.
  expect(await landCommitOnBase(testing, fix)).toBe(landedAs)

  const colleague = shop.colleague()
  colleague.commit('empty-cart.ts', 'mended in another way\n')
  colleague.git('push', '--quiet')
  shop.commit('empty-cart.ts', 'fixed again\n')
  const secondLanding = landCommitOnBase(testing, shop.git('rev-parse', 'HEAD'))
  // The copy is tried in a spare work tree, so the conflict arises there. The user’s folder gets
  // no markers and stays on the stage’s branch, as the next check shows.
  await expect(secondLanding).rejects.toThrow('The fix conflicts with main in empty-cart.ts.')
  expect([shop.branch(), shop.status()]).toEqual(['plovin/stage-07-testing', ''])
})

test('a stage’s file stays inside the repository, and out of git’s own folder', async () => {
  const shop = gitProject()
  // A path through this link looks as if it were inside the repository, but leads to the folder
  // around it. Comparing the text of paths wouldn’t notice that, unlike for "../a.md".
  symlinkSync(shop.folder, join(shop.path, 'linked'))
  for (const path of ['../a.md', '/tmp/a.md', '.git/hooks/pre-push', 'linked/a.md', '']) {
    await expect(commitStageFile(shop.stage(1), wording, { path, content: 'x' })).rejects.toThrow(
      'isn’t a place for a file in ~/Plovin/shop.',
    )
  }

  // Somebody has guessed the name that a file has while it is written, and put a link there.
  const mine = join(shop.folder, 'private')
  writeFileSync(mine, 'private')
  // Writing to this name as it stands would follow the link and overwrite the private file. Its
  // unchanged text below shows that the spec was written without going through the link.
  symlinkSync(mine, nameUntilWhole(join(shop.path, 'SPEC.md')))
  await commitStageFile(shop.stage(1), wording, { path: 'SPEC.md', content: 'A spec' })
  expect([readFileSync(mine, 'utf8'), shop.read('SPEC.md')]).toEqual(['private', 'A spec'])
})

test('half a file that was being written when the application ended is in no commit, yet a user’s own is', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(7))
  // Two files have the names that the application uses while it writes, one in the top folder and
  // one in ".vask". The third, data/model.7.tmp, merely ends in a similar way and belongs to the
  // user, so it has to be committed.
  const unfinishedFiles = [nameUntilWhole('README.md'), nameUntilWhole('.vask/tasks.md')]
  for (const path of [...unfinishedFiles, 'data/model.7.tmp']) shop.make(path, 'x')
  await commitStage(shop.stage(7), wording)
  expect(shop.git('ls-files')).toBe('README.md\ndata/model.7.tmp')

  shop.make('.vask/a/b.png.plovin-4711.tmp', 'x')
  await startAnew(shop)
  // This import hides the one at the top of the file, whose module was loaded before the new
  // start.
  const { lockedGit } = await import('../checkout/queue')
  // No work is needed inside: taking the lock is enough to remove what an ended process has left
  // half-written. The number 4711 in the name isn’t this process’s own.
  await lockedGit(shop.checkout, async () => {})
  // Those that this process itself may be writing are still there.
  expect(shop.git('ls-files', '--others', '.vask').split('\n')).toEqual(unfinishedFiles.slice(1).toSorted())
})

test('who gets the newest code hears where the user’s edit of the same lines is', async () => {
  const shop = gitProject()
  const target = shop.stage(7)
  await enterStage(target)
  await commitFiles(target, { subject: 'docs: a result' }, [{ path: '.vask/testing/x.md', content: 'x' }])
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', 'plovin/stage-07-testing')
  colleague.commit('README.md', 'Theirs\n')
  colleague.git('push', '--quiet')
  shop.write('README.md', 'Mine\n')

  // The first call rejects, but has already brought the colleague’s commit and put the user’s
  // version aside. It rejects so that the caller learns of the collision. The second call finds
  // the folder up to date and passes.
  await hold(target, {}, async tree => {
    await expect(tree.catchUp()).rejects.toThrow('README.md has changed there, too')
    // By now nothing is in the way any more.
    await tree.catchUp()
  })
  expect([shop.read('README.md'), shop.read('README.md.recovered')]).toEqual(['Theirs\n', 'Mine\n'])
})
