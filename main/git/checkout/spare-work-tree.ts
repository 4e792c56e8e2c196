// A small work tree of the same repository, for git jobs that go on while somebody works in the checkout's folder. Its
// only files are those that tell git how to treat all others, so that it costs next to nothing in large repositories too.

import { mkdir, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { type CheckoutHandle, git, gitOrThrow, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { exists } from '../exists'
import { withSettings } from '../token-env'
import { lendMergeHooks } from './merge-hooks'

const PLACE = join('plovin', 'beside')
const placeOf = ({ gitDir }: CheckoutHandle) => join(gitDir, PLACE)

/** Nobody else is at work in such a place. People may have work trees of their own inside a bare repository. */
export const isSpareWorkTree = ({ dir, commonDir }: CheckoutHandle): boolean =>
  dir.startsWith(commonDir + sep) && dir.endsWith(sep + PLACE)

export async function inSpareWorkTree<T>(
  handle: CheckoutHandle,
  job: (handle: CheckoutHandle) => Promise<T>,
): Promise<T> {
  try {
    return await job(await makeSpareWorkTree(handle))
  } finally {
    await clearSpareWorkTree(handle)
  }
}

async function makeSpareWorkTree(handle: CheckoutHandle): Promise<CheckoutHandle> {
  const dir = placeOf(handle)
  const settings: Record<string, string> = {
    'core.sparseCheckout': 'true',
    'core.sparseCheckoutCone': 'false',
    // They expect the repository's files around them: only merges have these, and run their hooks.
    'core.hooksPath': '/dev/null',
    'core.fsmonitor': 'false',
    // The user has let git into the folder alone, where the disk names another owner for all that is on it.
    'safe.directory': join(await realpath(handle.gitDir), PLACE).replaceAll(sep, '/'),
  }
  const { origin } = await handle.settings()
  // A remote's relative address counts from the work tree.
  if (origin && isRelative(origin)) settings[`url.${resolve(handle.dir, origin)}.insteadOf`] = origin
  const env = withSettings(handle.env, settings)
  const aside = { ...handle, env }
  await gitOrThrow(aside, ['worktree', 'add', '--quiet', '--detach', '--no-checkout', dir, 'HEAD'])
  const gitDir = resolve(dir, (await readFile(join(dir, '.git'), 'utf8')).replace(/^gitdir: /, '').trim())
  await mkdir(join(gitDir, 'info'), { recursive: true })
  await lendSubmodules(join(handle.gitDir, 'modules'), join(gitDir, 'modules'))
  const place = { ...aside, dir, gitDir, sparse: true }
  await showOnly(await withoutFilters(place), ATTRIBUTES)
  await lendMergeHooks(handle, place)
  return place
}

const ATTRIBUTES = '.gitattributes'

async function showOnly(place: CheckoutHandle, files: string): Promise<void> {
  await writeFile(join(place.gitDir, 'info', 'sparse-checkout'), `${files}\n`)
  await gitOrThrow(place, ['read-tree', '-mu', 'HEAD'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
}

/** For a merge whose programs or hooks read the repository's other files. */
export async function withAllFiles<T>(place: CheckoutHandle, work: () => Promise<T>): Promise<T> {
  await showOnly(place, '/*')
  try {
    return await work()
  } finally {
    await showOnly(place, ATTRIBUTES)
  }
}

/**
 * For what leaves no files there that anybody reads: a program that turns them into others may need the repository's files, or a
 * key that is in the folder's own git folder.
 */
export async function withoutFilters(place: CheckoutHandle): Promise<CheckoutHandle> {
  const { values } = await place.settings()
  // Then a merge compares what these programs make of the files.
  if (/^(?:true|yes|on|1)$/i.test(values.get('merge.renormalize')?.at(-1) ?? '')) return place
  const filters = [...values.keys()].filter(name => FILTER.test(name))
  return { ...place, env: withSettings(place.env, Object.fromEntries(filters.map(name => [name, '']))) }
}

const FILTER = /^filter\..*\.(?:clean|smudge|process|required)$/s

const isRelative = (address: string) => /^\.{1,2}[\\/]/.test(address) && !isAbsolute(address)

/** Also what a killed process left: nobody else could check its branch out. */
export async function clearSpareWorkTree(handle: CheckoutHandle): Promise<void> {
  const dir = placeOf(handle)
  // Git may know it still when the folder is gone.
  const known = await readdir(join(handle.commonDir, 'worktrees')).catch(() => [])
  if (!known.some(name => name.startsWith('beside')) && !(await exists(dir))) return
  await rm(dir, { recursive: true, force: true, maxRetries: 5 })
  await git(handle, ['worktree', 'remove', '--force', '--force', dir])
}

/**
 * The commits of the submodules: without them, git takes one that both sides have moved on for a conflict, also where the one side
 * has all of the other.
 */
async function lendSubmodules(from: string, to: string): Promise<void> {
  for (const entry of await readdir(from, { withFileTypes: true }).catch(() => [])) {
    const its = join(from, entry.name)
    const own = join(to, entry.name)
    if (!entry.isDirectory()) continue
    if (!(await exists(join(its, 'HEAD')))) {
      await lendSubmodules(its, own)
      continue
    }
    await mkdir(own, { recursive: true })
    await writeFile(join(own, 'HEAD'), 'ref: refs/heads/main\n')
    await writeFile(join(own, 'commondir'), `${its}\n`)
  }
}
