// Puts the work tree's changes into the next commit.

import { existing } from '../exists'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { only } from './pathspec'
import { staleSubmodules } from './stale-submodules'
import { why } from './why'

/** What git says of a folder that is a repository itself. Its files would be in no commit, and on no other machine. */
const EMBEDDED = /adding embedded git repository: (.+)|'(.+)\/' does not have a commit checked out/

/** Everything, or what is below these paths. */
export async function add(handle: CheckoutHandle, paths?: readonly string[]): Promise<void> {
  const wanted = paths ? await known(handle, paths) : ['.']
  if (!wanted.length) return
  const stale = await staleSubmodules(handle)
  const args = [
    'add',
    '--all',
    ...(handle.sparse ? ['--sparse'] : []),
    ...only(wanted),
    ...stale.map(path => `:(exclude,literal)${path}`),
  ]
  const result = await git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })
  const embedded = EMBEDDED.exec(result.stderr)
  const folder = embedded?.[1] ?? embedded?.[2]
  if (folder) {
    await git(handle, ['reset', '--quiet', ...only([folder])])
    throw new GitError(
      `${folder} is a git repository of its own, so its files can’t be committed. Delete its .git folder or add it to .gitignore, then retry.`,
    )
  }
  if (result.code !== 0) throw new GitError(why(result))
}

/** Git refuses all paths when one is neither there nor tracked. */
async function known(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const found = await existing(handle.dir, paths)
  const missing = paths.filter(path => !found.includes(path))
  if (!missing.length) return [...paths]
  const { stdout } = await git(handle, ['ls-files', '-z', ...only(missing)])
  const tracked = stdout.split('\0')
  const isTracked = (path: string) => tracked.some(file => file === path || file.startsWith(`${path}/`))
  return [...found, ...missing.filter(isTracked)]
}
