import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Env } from '../../core/platform'
import { lockedGit } from '../checkout/queue'
import { type EnsuredCheckout, ensureCheckout, findCheckout } from '../checkout-types'
import { must } from '../commands/git'
import { testGitHub } from '../github/for-tests'
import { registerReposHandlers } from './handlers'
import { setCloneRoot } from './settings'

/** `clone` clones a repository of GitHub into a folder of the test, as a project needs it. */
async function testClones() {
  const github = await testGitHub()
  const mirror = { catchUp: vi.fn(), mirrorConnected: vi.fn(), mirrorDisconnected: vi.fn() }
  registerReposHandlers(mirror)
  const root = join(github.folder, 'Meus Projetos')
  await setCloneRoot(root)
  const lines: string[] = []

  const dialog = join(github.folder, 'dialog')
  writeFileSync(dialog, '#!/bin/sh\ntouch "$0.shown"\n', { mode: 0o755 })

  const ownSettings = {
    // Some people have git call every remote by another name.
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: 'clone.defaultRemoteName',
    GIT_CONFIG_VALUE_0: 'theirs',
  }
  const env: Env = { ...process.env, ...github.env, ...ownSettings, GIT_ASKPASS: dialog, SSH_ASKPASS: dialog }
  return {
    ...github,
    mirror,
    root,
    env,
    lines,
    folders: () => readdirSync(root).sort(),
    clone: (repository: string, options = {}, project = repository) =>
      ensureCheckout(project, repository, env, { onLine: line => lines.push(line), ...options }),
  }
}

const pathOf = (ensured: EnsuredCheckout) => (ensured.ok ? ensured.checkout.path : ensured.message)

test('clones once, onto the wanted branch, and finds the clone again', async () => {
  const { clone, root, lines, log, ...github } = await testClones()
  const repository = await github.addRepository('acme/shop', { 'Ünï çödé/a b.txt': 'text' })
  await repository.commit({ 'new.txt': 'new' }, { branch: 'próxima/versão' })
  const path = join(root, 'shop')

  const first = await clone('https://github.com/acme/shop', { branch: 'próxima/versão' }, 'p1')
  expect(first).toMatchObject({ ok: true, how: 'cloned', checkout: { path } })
  expect(readFileSync(join(path, 'new.txt'), 'utf8')).toBe('new')
  expect(lines).toContain(`git clone https://github.com/acme/shop.git ${path}`)
  expect(lines).toContain('git switch próxima/versão')
  expect(lines.join()).not.toContain('.cloning')

  const calls = log().length
  expect(await findCheckout('p1')).toMatchObject({ path })
  expect(await clone('acme/shop', {}, 'p1')).toMatchObject({ ok: true, how: 'existing' })
  expect(await clone('git@github.com:acme/shop.git', {}, 'p2')).toMatchObject({
    how: 'existing',
    checkout: { path },
  })
  expect(log()).toHaveLength(calls)
  expect(github.folders()).toEqual(['shop'])
})

test('the token reaches git, also a renewed one, and is written down nowhere', async () => {
  const { clone, root, lines, log, ...github } = await testClones()
  const repository = await github.addRepository('acme/shop')
  github.expireTokens()
  const cloned = await clone('acme/shop')
  if (!cloned.ok) throw new Error(cloned.message)

  await lockedGit(cloned.checkout, handle => must(handle, ['push', 'origin', 'HEAD:refs/heads/phase']), {
    env: github.env,
  })
  expect(await repository.sha('phase')).toBe(await repository.sha('main'))

  const tokens = log().flatMap(({ double, token }) => (double === 'github-git' && token ? String(token) : []))
  expect(tokens.length).toBeGreaterThan(0)
  for (const form of tokens.flatMap(token => [token, btoa(`x-access-token:${token}`)])) {
    expect(() => execFileSync('grep', ['-rF', form, root])).toThrow()
    expect(lines.join()).not.toContain(form)
  }
})

test('leaves folders alone that have something else in them', async () => {
  const { clone, root, ...github } = await testClones()
  await github.addRepository('acme/shop')
  await github.addRepository('other/shop')
  mkdirSync(join(root, 'shop'), { recursive: true })
  writeFileSync(join(root, 'shop/notes.txt'), 'mine')
  mkdirSync(join(root, 'shop-2'))

  expect(pathOf(await clone('acme/shop'))).toBe(join(root, 'shop-2'))
  expect(pathOf(await clone('other/shop'))).toBe(join(root, 'shop-3'))
  expect(readdirSync(join(root, 'shop'))).toEqual(['notes.txt'])

  // Somebody has begun to delete the clone.
  rmSync(join(root, 'shop-2/.git/HEAD'))
  expect(await findCheckout('acme/shop')).toBeNull()
  expect(pathOf(await clone('acme/shop'))).toBe(join(root, 'shop-4'))
})

test('a clone that the user has made themselves is never worked in, whatever it is a clone of', async () => {
  const { clone, root, ...github } = await testClones()
  await github.addRepository('acme/shop')
  const own = join(root, 'shop')
  const git = (...args: string[]) => execFileSync('git', ['-C', own, ...args])
  mkdirSync(own, { recursive: true })
  git('init', '--quiet')
  git('remote', 'add', 'origin', 'https://github.com/acme/shop.git')
  const author = ['-c', 'user.name=a', '-c', 'user.email=a@b.c']
  git(...author, 'commit', '--quiet', '--allow-empty', '--message', 'Mine')

  const ours = { checkout: { path: join(root, 'shop-2') } }
  expect(await clone('acme/shop', {}, 'p1')).toMatchObject({ how: 'cloned', ...ours })

  // It is also known when the list of clones is lost, and only the folder itself says whose it is.
  rmSync(join(github.folder, 'user data/checkouts.json'))
  expect(await clone('acme/shop', {}, 'p2')).toMatchObject({ how: 'existing', ...ours })

  // Somebody works in a copy of ours. One that was moved is still ours.
  const folder = ours.checkout.path
  const elsewhere = join(github.folder, 'elsewhere')
  await setCloneRoot(elsewhere)
  cpSync(folder, join(elsewhere, 'shop'), { recursive: true })

  const besideIt = { how: 'cloned', checkout: { path: join(elsewhere, 'shop-2') } }
  expect(await clone('acme/shop', {}, 'p5')).toMatchObject(besideIt)

  rmSync(folder, { recursive: true })
  const moved = { how: 'existing', checkout: { path: join(elsewhere, 'shop') } }
  expect(await clone('acme/shop', {}, 'p6')).toMatchObject(moved)
  await setCloneRoot(root)

  // The user has deleted our clone, and works in one of their own in its place.
  rmSync(folder, { recursive: true, force: true })
  cpSync(own, folder, { recursive: true })
  expect(await findCheckout('p1')).toBeNull()
  expect(await clone('acme/shop', {}, 'p1')).toMatchObject({ checkout: { path: join(root, 'shop-3') } })
})

test('two projects that want one repository at the same moment share the clone', async () => {
  const { clone, ...github } = await testClones()
  await github.addRepository('acme/shop')
  const both = await Promise.all([clone('acme/shop', {}, 'p1'), clone('acme/shop', {}, 'p2')])
  expect(both.map(ensured => ensured.ok && ensured.how).sort()).toEqual(['cloned', 'existing'])
})

test('a clone that fails says why, leaves nothing behind, and can be tried again', async () => {
  const { clone, ...github } = await testClones()
  const repository = await github.addRepository('acme/shop', {
    'a.bin': 'text',
    '.gitattributes': '*.bin filter=full\n',
  })
  const expectFailure = async (message: string | RegExp, options = {}) => {
    expect(await clone('acme/shop', options)).toMatchObject({
      ok: false,
      message: expect.stringMatching(message),
    })
    expect(github.folders()).toEqual([])
  }

  github.plan('POST /acme/shop.git/git-upload-pack', 'break')
  await expectFailure('Couldn’t clone acme/shop: ')

  const stop = new AbortController()
  const callsBefore = github.calls().length
  github.plan('GET /acme/shop.git/info/refs', 'hang')
  const stopping = expectFailure('Clone canceled.', { signal: stop.signal })
  await vi.waitFor(() => expect(github.calls().length).toBeGreaterThan(callsBefore))
  stop.abort()
  await stopping

  // Everything has arrived, but the files can't be written.
  writeFileSync(
    github.env.GIT_CONFIG_GLOBAL ?? '',
    '[filter "full"]\n\trequired\n\tsmudge = "echo git-lfs: not found >&2; false"\n',
    {
      flag: 'a',
    },
  )
  await expectFailure('Couldn’t clone acme/shop: ')

  github.revokeTokens()
  await expectFailure('GitHub doesn’t accept the stored token')
  expect(existsSync(join(github.folder, 'dialog.shown'))).toBe(false)

  await github.connect()
  github.removeRepository(repository.fullName)
  expect(await clone('acme/shop')).toEqual({
    ok: false,
    message: 'acme/shop isn’t on GitHub, or the connected account can’t see it.',
    missing: { github: 'acme/shop' },
  })

  await github.disconnect()
  await expectFailure('Connect GitHub in Settings')
})

test('a clone that a power cut has damaged is made anew, and everything that was in it stays beside it', async () => {
  const { clone, root, env, folders, ...github } = await testClones()
  const repository = await github.addRepository('acme/shop')
  const cloned = await clone('acme/shop')
  if (!cloned.ok) throw new Error(cloned.message)
  const { checkout } = cloned
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', checkout.path, '-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], {
      encoding: 'utf8',
    }).trim()
  writeFileSync(join(checkout.path, '.env'), 'KEY=1')
  git('commit', '--quiet', '--allow-empty', '--message', 'Not pushed yet')
  git('branch', 'own')
  const own = git('rev-parse', 'own')
  git('commit', '--quiet', '--allow-empty', '--message', 'Last words')

  const last = git('rev-parse', 'HEAD')

  const object = join(checkout.path, '.git/objects', last.slice(0, 2), last.slice(2))
  rmSync(object)
  writeFileSync(object, '')

  const readTip = () => lockedGit(checkout, handle => must(handle, ['log', '-1', '--format=%H']), { env })
  await expect(readTip()).rejects.toThrow('Try again: Plovin then clones the repository anew')
  expect((await readTip()).trim()).toBe(await repository.sha('main'))
  expect(folders()).toEqual(['shop', 'shop-damaged'])
  expect(readFileSync(join(root, 'shop-damaged/.env'), 'utf8')).toBe('KEY=1')
  expect(git('branch', '--show-current')).toBe('main')
  expect(git('rev-parse', 'own')).toBe(own)
})
