// A small work tree of the same repository, for git jobs that go on while somebody works in the checkout's folder. Its
// only files are those that tell git how to treat all others, so that it costs next to nothing in large repositories too.

import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { exists } from '../exists'
import { withSettings } from '../token-env'

const placeOf = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'beside')

/** Nobody else is at work in such a place. */
export const isBeside = ({ dir, commonDir }: CheckoutHandle): boolean => dir.startsWith(commonDir + sep)

export async function beside<T>(
  handle: CheckoutHandle,
  job: (handle: CheckoutHandle) => Promise<T>,
): Promise<T> {
  try {
    return await job(await makeBeside(handle))
  } finally {
    await clearBeside(handle)
  }
}

async function makeBeside(handle: CheckoutHandle): Promise<CheckoutHandle> {
  const dir = placeOf(handle)
  const settings: Record<string, string> = {
    'core.sparseCheckout': 'true',
    'core.sparseCheckoutCone': 'false',
    // They expect the repository's files around them.
    'core.hooksPath': '/dev/null',
  }
  const { origin } = await handle.settings()
  // A remote's relative address counts from the work tree.
  if (origin && isRelative(origin)) settings[`url.${resolve(handle.dir, origin)}.insteadOf`] = origin
  const env = withSettings(handle.env, settings)
  const aside = { ...handle, env }
  await must(aside, ['worktree', 'add', '--quiet', '--detach', '--no-checkout', dir, 'HEAD'])
  const gitDir = resolve(dir, (await readFile(join(dir, '.git'), 'utf8')).replace(/^gitdir: /, '').trim())
  await mkdir(join(gitDir, 'info'), { recursive: true })
  await writeFile(join(gitDir, 'info', 'sparse-checkout'), '.gitattributes\n')
  await must({ ...aside, dir }, ['read-tree', '-mu', 'HEAD'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  return { ...aside, dir, gitDir, sparse: true }
}

const isRelative = (address: string) => /^\.{1,2}[\\/]/.test(address) && !isAbsolute(address)

/** Also what a killed process left: nobody else could check its branch out. */
export async function clearBeside(handle: CheckoutHandle): Promise<void> {
  const dir = placeOf(handle)
  if (!(await exists(dir))) return
  await rm(dir, { recursive: true, force: true, maxRetries: 5 })
  await git(handle, ['worktree', 'remove', '--force', '--force', dir])
}
