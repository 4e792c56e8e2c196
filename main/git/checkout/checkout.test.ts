// How the application calls git: what it makes of errors, how calls wait for each other, and whose settings count.

import { execSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { add } from '../commands/add'
import { commit } from '../commands/commit'
import { fetch } from '../commands/fetch'
import { must } from '../commands/git'
import { why } from '../commands/why'
import { gitProject } from '../for-tests'
import { resolveBase } from './base-branch'
import { lockedGit, serialized } from './queue'
import { switchTo } from './switch-to'

const LINES = ['one', 'two', 'three', 'four', 'five', ''].join('\n')

test.each([
  ['fatal:  not a git repository', 'not a git repository'],
  [
    'To github.com:a/b\n ! [rejected]  main -> main (fetch first)\nerror: failed',
    '! [rejected]  main -> main (fetch first)',
  ],
  ['warning: slow\nremote: error: GH006: protected branch', 'remote: error: GH006: protected branch'],
  ['checking\nPermission denied (publickey).\nfatal', 'fatal'],
  ['checking\nPermission denied (publickey).', 'Permission denied (publickey).'],
  [
    'error: these files would be overwritten:\n\ta\n\tb c\n\td\n\te\nPlease move them.',
    'these files would be overwritten: a, b c, d…',
  ],
  ['husky - failed', 'husky - failed'],
  [
    [
      'remote: error: Trace: 5f1b        ',
      'remote: error: See https://gh.io/lfs for more information.        ',
      "remote: error: File a b.bin is 120.00 MB; this exceeds GitHub's file size limit of 100.00 MB        ",
      'remote: error: GH001: Large files detected.        ',
      ' ! [remote rejected] main -> main (pre-receive hook declined)',
    ].join('\n'),
    'GitHub takes no files over 100 MB: a b.bin. Take it out of the commits, or keep it with Git LFS, then retry.',
  ],
  [
    [
      'remote: error: GH006: Protected branch update failed for refs/heads/release/2.        ',
      'remote: ',
      'remote: - Changes must be made through a pull request.        ',
      ' ! [remote rejected] release/2 -> release/2 (protected branch hook declined)',
    ].join('\n'),
    'release/2 is protected on GitHub: Changes must be made through a pull request.',
  ],
  [
    [
      "remote: The `acme' organization has enabled or enforced SAML SSO.",
      'remote: To access this repository, visit https://github.com/orgs/acme/sso and try your request again.',
      "fatal: unable to access 'https://github.com/acme/shop.git/': The requested URL returned error: 403",
    ].join('\n'),
    "The `acme' organization has enabled or enforced SAML SSO. To access this repository, visit https://github.com/orgs/acme/sso and try your request again.",
  ],
  [
    [
      'remote: GitLab: You are not allowed to push code to protected branches on this project.        ',
      'To git.example.com:a/b.git',
      ' ! [remote rejected] main -> main (pre-receive hook declined)',
    ].join('\n'),
    'GitLab: You are not allowed to push code to protected branches on this project.',
  ],
  [`fatal: ${'x'.repeat(400)}`, 'x'.repeat(300)],
  ['\n \n', 'git failed.'],
])('%j is told as “%s”', (stderr, reason) =>
  expect(why({ code: 1, stdout: '', stderr, timedOut: false, aborted: false })).toBe(reason),
)

test('jobs on one checkout wait for each other, whatever becomes of them', async () => {
  const log: string[] = []
  const job = (name: string, ms: number) => async () => {
    log.push(`${name} begins`)
    await wait(ms)
    log.push(`${name} ends`)
    if (name === 'a') throw new Error('a failed')
    return name
  }
  const results = [
    serialized('/x', job('a', 30)),
    serialized('/x', job('b', 0)),
    serialized('/y', job('c', 0)),
  ]
  expect(await Promise.allSettled(results)).toMatchObject([
    { reason: { message: 'a failed' } },
    { value: 'b' },
    { value: 'c' },
  ])
  expect(log.filter(line => !line.startsWith('c'))).toEqual(['a begins', 'a ends', 'b begins', 'b ends'])
  expect(log.indexOf('c ends')).toBeLessThan(log.indexOf('a ends'))
})

test('the user’s own settings for git neither mislead nor ask', async () => {
  const shop = gitProject()
  shop.git('config', '--unset', 'user.name')
  shop.git('config', '--unset', 'user.email')
  shop.git('config', 'commit.gpgSign', 'true')
  shop.git('config', 'gpg.program', join(shop.folder, 'asks-for-a-passphrase'))
  shop.git('config', 'commit.cleanup', 'strip')
  shop.git('config', 'merge.ff', 'only')
  const otherRepository = join(shop.folder, 'other')
  const env = {
    ...process.env,
    LC_ALL: 'C.UTF-8',
    LANGUAGE: 'de',
    GIT_DIR: otherRepository,
    GIT_INDEX_FILE: otherRepository,
  }

  await lockedGit(
    shop.checkout,
    async handle => {
      await must(handle, ['switch', '--create', 'work'])
      shop.write('list.txt', LINES)
      await add(handle)
      await commit(handle, 'A list\n\n# heading')
      await must(handle, ['branch', 'later'])
      shop.write('list.txt', LINES.replace('five', 'FIVE'))
      await add(handle)
      await commit(handle, 'Louder')
      shop.write('list.txt', LINES.replace('five', 'FIVE').replace('one', 'ONE'))
      await switchTo(handle, ['later'], 'later')
    },
    { env },
  )
  expect(existsSync(otherRepository)).toBe(false)
  expect(shop.read('list.txt')).toBe(LINES.replace('one', 'ONE'))
  expect(shop.git('log', '-1', '--format=%cn <%ce> %B')).toBe(
    'Plovin Arbenza <hello@plovin.invalid> A list\n\n# heading',
  )
})

test('a remote over ssh is reached with the user’s own command, which may not ask', async () => {
  const shop = gitProject()
  const ssh = join(shop.folder, 'ssh')
  writeFileSync(ssh, '#!/bin/sh\necho "$@" > "$0.called"; echo "Permission denied" >&2; exit 255\n', {
    mode: 0o755,
  })
  shop.git('remote', 'set-url', 'origin', 'git@example.invalid:acme/shop.git')
  shop.git('config', 'core.sshCommand', `'${ssh}' -i work`)
  expect(await lockedGit(shop.checkout, fetch)).toBe('Permission denied')
  expect(readFileSync(`${ssh}.called`, 'utf8')).toMatch(
    /^-i work -o BatchMode=yes (?!-o Strict).*git@example\.invalid/,
  )
})

test('a checkout on a disk that knows no owners says what lets git work there', async () => {
  const shop = gitProject()
  const settings = join(shop.folder, 'settings')
  const env = { ...process.env, GIT_CONFIG_GLOBAL: settings, GIT_TEST_ASSUME_DIFFERENT_OWNER: '1' }
  const readStatus = () => lockedGit(shop.checkout, handle => must(handle, ['status', '--short']), { env })

  const { message } = await readStatus().then(
    () => new Error('It works.'),
    error => error as Error,
  )
  expect(message).toMatch(/^git can’t work in ~\/Plovin\/shop: it belongs to another user, or is on a disk/)

  const [, command = ''] = /run “(.+)”, then retry\.$/.exec(message) ?? []
  execSync(command, { env })
  expect(await readStatus()).toBe('')
})

test('another git at work in the repository is waited for, and one that was killed is not', async () => {
  const shop = gitProject()
  const lock = join(shop.path, '.git/index.lock')
  writeFileSync(lock, '')
  setTimeout(() => rmSync(lock), 300)
  shop.write('a.txt', '')
  await lockedGit(shop.checkout, handle => add(handle))

  // As long as this one runs, the lock may be its own.
  const otherGit = spawn('git', ['-C', shop.path, 'cat-file', '--batch'])
  await once(otherGit, 'spawn')
  writeFileSync(lock, '')
  const blocked = lockedGit(shop.checkout, handle => add(handle))
  await expect(blocked).rejects.toThrow(
    `another git process is at work here, or one crashed and left ${lock} behind`,
  )
  otherGit.kill()
  await once(otherGit, 'exit')
  expect(await lockedGit(shop.checkout, handle => add(handle))).toEqual(['a.txt'])
})

test('the base branch is the one that the project names, else the remote’s own', async () => {
  const shop = gitProject()
  shop.git('branch', 'release/2')
  await lockedGit(shop.checkout, async handle => {
    const branches = ['release/2', 'gone', '--output=x', '@{-1}', '', '*'].map(name =>
      resolveBase(handle, name),
    )
    expect(await Promise.all(branches)).toEqual(['release/2', 'main', 'main', 'main', 'main', 'main'])
  })
})
