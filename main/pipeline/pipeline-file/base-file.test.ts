/*
 * Runs `readBaseFile` and `writeBaseFile` against real git repositories: the user's clone, its
 * remote, and a colleague's clone that pushes in between. Each test brings these into some state,
 * usually reads the file to learn its blob, and writes with that blob as `expected`. It then looks
 * at the outcome and at what has become of the remote, the local branch and the user's files.
 */
import { chmodSync, existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { gitProject } from '../../git/for-tests'
import { must } from '../../session/for-tests'
import { type NewVersion, readBaseFile, writeBaseFile } from './base-file'

const FILE = '.vask/pipeline.yaml'

/**
 * Without `content` the repository starts with no pipeline file. With it, the file is pushed as
 * well as committed, because the version to compare with is the one on the remote's base branch.
 */
function repositoryWithFile(content?: string) {
  const repository = gitProject()
  const project = { ...repository.project, name: 'Shop', templateName: null }
  if (content !== undefined) {
    repository.commit(FILE, content)
    repository.git('push', '--quiet')
  }
  return {
    ...repository,
    readFile: () => readBaseFile(project, repository.checkout),
    // By default this writes a first version: `expected: null` says that there should be no file
    // yet. A test that replaces a file has to pass the blob it has read, or the outcome is
    // `changed`.
    writeFile: (version: Partial<NewVersion> = {}) =>
      writeBaseFile(project, repository.checkout, {
        content: 'new: true\n',
        digest: 'd1',
        expected: null,
        ...version,
      }),
    /** Somebody else pushes a file before the new version is written. */
    meanwhile(file: string, text: string) {
      const colleague = repository.colleague()
      colleague.commit(file, text)
      colleague.git('push', '--quiet')
    },
  }
}

test('a new version goes on top of what others have pushed meanwhile', async () => {
  const repository = repositoryWithFile()
  repository.meanwhile('shop.ts', 'theirs')
  expect(await repository.writeFile()).toMatchObject({ status: 'written' })
  expect(repository.remote.subjects('main').slice(0, 2)).toEqual([
    `chore(pipeline): add ${FILE}`,
    'Change shop.ts',
  ])
  // The local branch follows once the push has succeeded, so both end at the same commit.
  expect(repository.git('rev-parse', 'main')).toBe(repository.remote.git('rev-parse', 'main'))
})

// In both rows the blob read earlier is out of date by the time of the write. The content is
// compared before `expected`, so a colleague's identical file gives `same`, and only a different
// one gives `changed`.
test.each([
  ['same', 'new: true\n'],
  ['changed', 'theirs: true\n'],
])('a version that others have pushed meanwhile stays, and counts as %s', async (status, theirs) => {
  const repository = repositoryWithFile('old: true\n')
  const { blob } = must(await repository.readFile())
  repository.meanwhile(FILE, theirs)
  expect(await repository.writeFile({ expected: blob })).toEqual({ status })
  expect(repository.remote.at('main', FILE)).toBe(theirs.trim())
  expect(repository.subjects('main')).not.toContain(`chore(pipeline): update ${FILE}`)
})

test('a base branch that never stands still is given up for now', async () => {
  const repository = repositoryWithFile()
  const hook = join(repository.remote.path, 'hooks/pre-receive')
  // Git holds a push's objects in quarantine while this hook runs, and forbids changing refs
  // there. Without these variables the hook's own commit is stored for good and can move main.
  const outside = '-u GIT_QUARANTINE_PATH -u GIT_OBJECT_DIRECTORY -u GIT_ALTERNATE_OBJECT_DIRECTORIES'
  const identity = '-c user.name=Ben -c user.email=ben@example.com'
  const commit = `$(env ${outside} git ${identity} commit-tree -p main -m more main^{tree})`
  // Every push finds that main has moved under it, so it is refused and counts as `late`.
  writeFileSync(hook, `#!/bin/sh\nenv ${outside} git update-ref refs/heads/main ${commit}\n`)
  chmodSync(hook, 0o755)
  await expect(repository.writeFile()).rejects.toThrow('it keeps changing on the remote. Retry in a moment.')
  // One commit for each of the two pushes that are tried. The third round gives up before it
  // pushes, or there would be a third `more`.
  expect(repository.remote.subjects('main').slice(0, 2)).toEqual(['more', 'more'])
  expect(repository.status()).toBe('')
})

test.each([
  ['a new file', '', undefined],
  ['a file that git ignores', '.vask\n', undefined],
  ['a change', '', 'old: true\n'],
])('%s of the user in the file’s place is neither committed nor lost', async (_, ignored, committed) => {
  const repository = repositoryWithFile(committed)
  writeFileSync(join(repository.path, '.git/info/exclude'), ignored)
  repository.write(FILE, 'mine: true\n')
  // The blob is that of the committed file, or null, and never that of the user's text. `expected`
  // therefore matches, and only the check for uncommitted changes can stop the write.
  const { blob } = must(await repository.readFile())
  const before = repository.remote.git('rev-parse', 'main')
  await expect(repository.writeFile({ expected: blob })).rejects.toThrow(
    `${FILE} has changes in ~/Plovin/shop that aren’t committed. Commit or discard them, then retry.`,
  )
  expect(repository.read(FILE)).toBe('mine: true\n')
  expect(repository.remote.git('rev-parse', 'main')).toBe(before)
})

test('the file is written with what was approved here and what others have pushed, whatever is checked out', async () => {
  const repository = repositoryWithFile()
  repository.git('switch', '--quiet', '--create', 'mine')
  // This commit is on `mine` alone. It reaches the remote's main only because the approved base is
  // pointed at it below.
  repository.commit('own.ts', '')
  // An approval that couldn't be pushed.
  repository.git('update-ref', 'refs/plovin/base/main', 'HEAD')
  repository.meanwhile('theirs.ts', '')
  must(await repository.readFile())
  expect(await repository.writeFile()).toMatchObject({ status: 'written' })
  expect(repository.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual(
    expect.arrayContaining(['own.ts', 'theirs.ts', '.vask']),
  )
  expect([repository.branch(), repository.git('rev-parse', 'main')]).toEqual([
    'mine',
    repository.remote.git('rev-parse', 'main'),
  ])
})

test('what somebody has committed on the base branch themselves isn’t published along with the file', async () => {
  const repository = repositoryWithFile('old: true\n')
  repository.commit('wip.ts', 'not for anybody yet')
  const { blob } = must(await repository.readFile())
  expect(await repository.writeFile({ expected: blob })).toMatchObject({ status: 'written' })
  // The first write has replaced the blob that is still expected here, so a caller with an
  // outdated blob can't overwrite even our own newer version.
  expect(await repository.writeFile({ content: 'newer: true\n', expected: blob })).toEqual({
    status: 'changed',
  })
  // The new version is built on the remote's tip and not on the local main, which is why wip.ts is
  // missing here.
  expect(repository.remote.git('ls-tree', '-r', '--name-only', 'main').split('\n')).toEqual([
    FILE,
    'README.md',
  ])
  expect([repository.branch(), repository.read('wip.ts')]).toEqual(['main', 'not for anybody yet'])
})

test('the file is found wherever the base branch is, and its absence is told from trouble', async () => {
  const repository = repositoryWithFile('old: true\n')
  repository.git('switch', '--quiet', '--detach')
  // Now only the remote's branch is left to read from, as no local main exists and none is checked
  // out.
  repository.git('branch', '--quiet', '-D', 'main')
  repository.repositories.githubRepo = () => 'acme/shop'
  expect(must(await repository.readFile())).toMatchObject({
    base: 'main',
    content: 'old: true\n',
    commit: repository.git('rev-parse', 'HEAD'),
    fileUrl: `https://github.com/acme/shop/blob/main/${FILE}`,
  })

  repository.git('remote', 'set-url', 'origin', '../gone.git')
  const offline = await repository.readFile()
  expect(offline).toMatchObject({ error: { code: 'git_failed' } })
  expect(!offline.ok && offline.error.message).toMatch(/^Couldn’t reach the remote: /)
  // A missing origin is noticed before anything is fetched, so it gets a code of its own instead
  // of `git_failed`.
  repository.git('remote', 'remove', 'origin')
  expect(await repository.readFile()).toMatchObject({
    error: { code: 'no_remote', message: '~/Plovin/shop has no remote (origin).' },
  })
})

test('a huge file isn’t read, and a link in the file’s place leads nothing out of the repository', async () => {
  // One byte over the limit of 2 ** 20. The size is asked for first, so the content is never
  // loaded.
  const huge = repositoryWithFile('x'.repeat(2 ** 20 + 1))
  expect(await huge.readFile()).toMatchObject({
    error: { message: `Couldn’t read ${FILE}: it is larger than 1 MB.` },
  })

  const repository = repositoryWithFile()
  const outside = join(repository.folder, 'outside.txt')
  mkdirSync(join(repository.path, '.vask'))
  symlinkSync(outside, join(repository.path, FILE))
  repository.commit('README.md', 'With a link\n')
  repository.git('push', '--quiet')
  const { blob, content } = must(await repository.readFile())
  // Git stores a link as a blob that holds the path it points to. That path is what is read, not
  // the file behind it.
  expect(content).toBe(outside)
  expect(await repository.writeFile({ expected: blob })).toMatchObject({ status: 'written' })
  // The new version takes the link's place as a regular file. Writing through the link would have
  // created outside.txt.
  expect(existsSync(outside)).toBe(false)
  expect(repository.read(FILE)).toBe('new: true\n')
})
