// Clones whose repository has moved to another address.

import { execFileSync } from 'node:child_process'
import { renameSync, symlinkSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { ensureCheckout, findCheckout } from '../checkout-types'
import { gitProject, workTree } from '../for-tests'
import { forgetCheckout } from './checkouts'
import { registerReposHandlers } from './handlers'
import { setCloneRoot } from './settings'

/** Gives the clone an author, without whom git commits nothing. */
function withAuthor(tree: ReturnType<typeof workTree>) {
  tree.git('config', 'user.name', 'Ana')
  tree.git('config', 'user.email', 'ana@example.com')
  return tree
}

/** A project whose clone has a commit that nobody has pushed, and a copy of its repository at another address. */
async function cloneProject() {
  const { remote, folder } = gitProject()
  setShell(fakeShell(join(folder, 'user-data')))
  const nothing = async () => {}
  // findCheckout and ensureCheckout of checkout-types run what this call hands to setRepositories.
  // No test here uses a channel, so the mirror functions can do nothing.
  registerReposHandlers({ catchUp: nothing, mirrorConnected: nothing, mirrorDisconnected: nothing })
  await setCloneRoot(join(folder, 'clones'))

  const clone = async (address: string, project = 'p1') => {
    const ensured = await ensureCheckout(project, address, process.env)
    return ensured.ok ? { how: ensured.how, ...workTree(ensured.checkout.path) } : ensured
  }

  const first = await clone(remote.path)
  if (!('how' in first)) throw new Error(first.message)
  // This commit exists in the clone alone. The bare copy below is made from the remote, so it
  // shares the older history but lacks mine.txt.
  withAuthor(first).commit('mine.txt', 'not pushed')

  const newAddress = join(folder, 'moved.git')
  execFileSync('git', ['clone', '--quiet', '--bare', remote.path, newAddress])

  const origin = () => first.git('remote', 'get-url', 'origin')
  return { clone, first, newAddress, remote, folder, origin }
}

test('a clone follows its repository to another address, with what nobody has pushed', async () => {
  const { clone, first, newAddress, origin, folder } = await cloneProject()
  // A lookup with an address isn't read-only: the old address is still the remembered one, so
  // followAddress fetches from the new one, finds a common commit and rewrites origin.
  expect(await findCheckout('p1', newAddress)).toMatchObject({ path: first.path })
  expect(origin()).toBe(newAddress)

  const nowhere = join(folder, 'nowhere.git')
  // The fetch fails before `remote set-url` runs, so origin keeps the last address that answered.
  expect(await clone(nowhere)).toMatchObject({ ok: false, way: { open: 'address' } })
  expect(await findCheckout('p1', nowhere)).toBe(null)
  expect(origin()).toBe(newAddress)
  expect(await clone(newAddress)).toMatchObject({ how: 'existing', path: first.path })

  const empty = join(folder, 'empty.git')
  execFileSync('git', ['init', '--quiet', '--bare', empty])
  // An empty repository has no HEAD to fetch. hasSameHistory takes that error for a match.
  expect(await clone(empty)).toMatchObject({ how: 'existing', path: first.path })
  expect(origin()).toBe(empty)
  // Nothing of what the old place has counts as pushed.
  expect(first.git('branch', '--remotes')).toBe('')
})

test('a clone of another repository stays as it is, and so does one that another project uses', async () => {
  const { clone, first, newAddress, origin, remote, folder } = await cloneProject()
  const other = workTree(join(folder, 'other'))
  execFileSync('git', ['init', '--quiet', other.path])
  withAuthor(other).commit('other.txt', 'something else')
  // The two histories have no commit in common, so merge-base fails and p1 gets a second clone in
  // another folder. The first one stays on disk for p2 to find.
  expect(await clone(other.path)).toMatchObject({
    how: 'cloned',
    path: expect.not.stringMatching(first.path),
  })
  expect(first.read('mine.txt')).toBe('not pushed')

  expect(await clone(remote.path, 'p2')).toMatchObject({ how: 'existing', path: first.path })
  expect(await clone(remote.path, 'p3')).toMatchObject({ how: 'existing', path: first.path })
  // p2 still uses the clone, so isShared keeps p3 from rewriting origin, although the history
  // matches.
  expect(await clone(newAddress, 'p3')).toMatchObject({ how: 'cloned' })
  expect(origin()).toBe(remote.path)

  // Once the other project is deleted, the clone is free to follow.
  expect(await clone(remote.path, 'p4')).toMatchObject({ path: first.path })
  // p1 and p3 have other clones by now, so without p2 only p4 is left with this one, and isShared
  // lets origin change.
  forgetCheckout('p2')
  expect(await clone(newAddress, 'p4')).toMatchObject({ how: 'existing', path: first.path })
})

test('a clone that two ways lead to is one: two stages would work in its folder at once', async () => {
  const { clone, newAddress, remote, folder } = await cloneProject()
  const oldRoot = join(folder, 'clones')
  const disk = join(folder, 'disk')
  // The same folder can now be reached as clones/remote, which p1 has remembered, and as
  // disk/remote, which p2 will find.
  renameSync(oldRoot, disk)
  symlinkSync(disk, oldRoot)
  await setCloneRoot(disk)

  const path = join(disk, 'remote')
  expect(await clone(remote.path, 'p2')).toMatchObject({ how: 'existing', path })
  // The path has its links resolved, and git jobs are queued by it. Only the display keeps the way
  // that was remembered.
  expect(await findCheckout('p1')).toEqual({ path, display: join(oldRoot, 'remote') })

  // It stays with the repository of the other project.
  expect(await clone(newAddress, 'p2')).toMatchObject({ how: 'cloned' })
})

test('a screen doesn’t wait for an address that never answers', async () => {
  await cloneProject()
  // It accepts connections and sends nothing, so git waits until its time limit. Port 0 has the
  // system choose a free one.
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  onTestFinished(() => void silent.close())
  await new Promise(resolve => silent.once('listening', resolve))
  const { port } = silent.address() as { port: number }

  const beganAt = performance.now()

  // fittingCheckout allows the address 8000 ms and answers null after that. The limit below leaves
  // ample room for starting git on a slow computer.
  expect(await findCheckout('p1', `http://127.0.0.1:${port}/acme/shop.git`)).toBe(null)
  expect(performance.now() - beganAt).toBeLessThan(60_000)
})
