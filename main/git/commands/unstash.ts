// Brings stashed changes back, all of them or none.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { existing } from '../exists'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from './git'
import { only } from './pathspec'

/** False when they don't apply on what is checked out now: then the entry stays, and the work tree is as before. */
export async function unstash(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const name = await entryName(handle, entry)
  if (!name) return false
  const created = await stashedNewFiles(handle, entry)
  const inTheWay = await existing(handle.dir, created)
  if (inTheWay.length && !(await sameContent(handle, entry, inTheWay))) return false
  await remove(handle, inTheWay)
  // What was staged stays staged where that is possible.
  for (const staged of [['--index'], []]) {
    const args = ['stash', 'pop', '--quiet', ...staged, name]
    if ((await git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })).code === 0) return true
  }
  await git(handle, ['reset', '--hard', '--quiet'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  await remove(
    handle,
    created.filter(path => !inTheWay.includes(path)),
  )
  return false
}

/** The user may have stashed something of their own meanwhile. */
async function entryName(handle: CheckoutHandle, entry: string): Promise<string | null> {
  const { stdout } = await git(handle, ['stash', 'list', '--format=%H'])
  const at = stdout.split('\n').indexOf(entry)
  return at < 0 ? null : `stash@{${at}}`
}

async function stashedNewFiles(handle: CheckoutHandle, entry: string): Promise<string[]> {
  const { code, stdout } = await git(handle, ['ls-tree', '-r', '-z', '--name-only', `${entry}^3`])
  return code === 0 ? stdout.split('\0').filter(Boolean) : []
}

const sameContent = async (handle: CheckoutHandle, entry: string, paths: string[]) =>
  (await git(handle, ['diff', '--quiet', `${entry}^3`, ...only(paths)])).code === 0

const remove = ({ dir }: CheckoutHandle, paths: string[]) =>
  Promise.all(paths.map(path => rm(join(dir, path), { force: true })))
