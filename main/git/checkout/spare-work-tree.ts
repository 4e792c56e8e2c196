// Makes a second work tree of a checkout's repository, for git jobs that run while a stage has the folder to itself. It
// has no files but ".gitattributes", which tell git how to treat all others, so it costs next to nothing in large
// repositories too.

import { mkdir, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { exists } from '../exists'
import { withSettings } from '../token-env'
import { lendMergeHooks } from './merge-hooks'

const PLACE = join('plovin', 'beside')
const placeOf = ({ gitDir }: CheckoutHandle) => join(gitDir, PLACE)

/** Whether the handle stands for such a work tree. Other work trees may be inside a repository's folder as well. */
export const isSpareWorkTree = ({ dir, commonDir }: CheckoutHandle): boolean =>
  dir.startsWith(commonDir + sep) && dir.endsWith(sep + PLACE)

/** Runs a job in a spare work tree, which is gone afterwards. It has `commit` checked out, and no branch. */
export async function inSpareWorkTree<T>(
  handle: CheckoutHandle,
  job: (handle: CheckoutHandle) => Promise<T>,
  commit = 'HEAD',
): Promise<T> {
  try {
    return await job(await makeSpareWorkTree(handle, commit))
  } finally {
    await clearSpareWorkTree(handle)
  }
}

/** Runs a job beside the folder, with this commit checked out and no branch. */
export async function beside<T>(
  handle: CheckoutHandle,
  commit: string,
  job: (handle: CheckoutHandle) => Promise<T>,
): Promise<T> {
  if (!isSpareWorkTree(handle)) return inSpareWorkTree(handle, job, commit)
  await must(handle, ['switch', '--quiet', '--detach', commit])
  return job(handle)
}

async function makeSpareWorkTree(handle: CheckoutHandle, commit: string): Promise<CheckoutHandle> {
  const dir = placeOf(handle)
  const settings: Record<string, string> = {
    'core.sparseCheckout': 'true',
    'core.sparseCheckoutCone': 'false',
    // Hooks expect the repository's files around them. Those for merges run with `withMergeHooks`.
    'core.hooksPath': '/dev/null',
    'core.fsmonitor': 'false',
    // Git refuses folders of another owner, as all are on some disks. The user may have allowed the checkout's alone.
    'safe.directory': join(await realpath(handle.gitDir), PLACE).replaceAll(sep, '/'),
  }
  const { origin } = await handle.settings()
  // Git would resolve a remote's relative address from this work tree.
  if (origin && isRelative(origin)) settings[`url.${resolve(handle.dir, origin)}.insteadOf`] = origin

  const env = withSettings(handle.env, settings)
  const handleWithSettings = { ...handle, env }
  await must(handleWithSettings, ['worktree', 'add', '--quiet', '--detach', '--no-checkout', dir, commit])
  const gitDir = resolve(dir, (await readFile(join(dir, '.git'), 'utf8')).replace(/^gitdir: /, '').trim())
  await mkdir(join(gitDir, 'info'), { recursive: true })
  await lendSubmodules(join(handle.gitDir, 'modules'), join(gitDir, 'modules'))
  const spareTree = { ...handleWithSettings, dir, gitDir, sparse: true }
  await showOnly(await withoutFilters(spareTree), ATTRIBUTES)
  await lendMergeHooks(handle, spareTree)
  return spareTree
}

const ATTRIBUTES = '.gitattributes'

/** Has only these files in the work tree, by a pattern as in a .gitignore. */
async function showOnly(spareTree: CheckoutHandle, files: string): Promise<void> {
  await writeFile(join(spareTree.gitDir, 'info', 'sparse-checkout'), `${files}\n`)
  await must(spareTree, ['read-tree', '-mu', 'HEAD'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
}

/** Runs `work` with all of the repository's files in the work tree, for programs and hooks that read them. */
export async function withAllFiles<T>(spareTree: CheckoutHandle, work: () => Promise<T>): Promise<T> {
  await showOnly(spareTree, '/*')
  try {
    return await work()
  } finally {
    await showOnly(spareTree, ATTRIBUTES)
  }
}

/**
 * A handle with which git doesn't run filters, the programs that change files when they are checked out. Nobody reads
 * the files here, and a filter may fail without the repository's other files, or without a key from the folder's git
 * folder.
 */
export async function withoutFilters(spareTree: CheckoutHandle): Promise<CheckoutHandle> {
  const { values } = await spareTree.settings()
  // With this setting, merges need what the filters make of the files.
  if (/^(?:true|yes|on|1)$/i.test(values.get('merge.renormalize')?.at(-1) ?? '')) return spareTree
  const filters = [...values.keys()].filter(name => FILTER.test(name))
  return {
    ...spareTree,
    env: withSettings(spareTree.env, Object.fromEntries(filters.map(name => [name, '']))),
  }
}

const FILTER = /^filter\..*\.(?:clean|smudge|process|required)$/s

const isRelative = (address: string) => /^\.{1,2}[\\/]/.test(address) && !isAbsolute(address)

/** Removes the work tree, also one that a killed process has left: its branch couldn't be checked out elsewhere. */
export async function clearSpareWorkTree(handle: CheckoutHandle): Promise<void> {
  const dir = placeOf(handle)
  // Git may still have it on its list when the folder is gone.
  const listedNames = await readdir(join(handle.commonDir, 'worktrees')).catch(() => [])
  if (!listedNames.some(name => name.startsWith('beside')) && !(await exists(dir))) return
  await rm(dir, { recursive: true, force: true, maxRetries: 5 })
  await git(handle, ['worktree', 'remove', '--force', '--force', dir])
}

/**
 * Makes the submodules' commits readable in the spare work tree. Without them, a submodule that both sides have updated
 * would always be a conflict, even when one side has all commits of the other.
 */
async function lendSubmodules(from: string, to: string): Promise<void> {
  for (const entry of await readdir(from, { withFileTypes: true }).catch(() => [])) {
    const source = join(from, entry.name)
    const target = join(to, entry.name)
    if (!entry.isDirectory()) continue
    // A submodule may be called "libs/ui": then its folder is in one called "libs".
    if (!(await exists(join(source, 'HEAD')))) {
      await lendSubmodules(source, target)
      continue
    }
    // These two files are enough: git reads the commits where "commondir" points.
    await mkdir(target, { recursive: true })
    await writeFile(join(target, 'HEAD'), 'ref: refs/heads/main\n')
    await writeFile(join(target, 'commondir'), `${source}\n`)
  }
}
