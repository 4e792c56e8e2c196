import { constants } from 'node:fs'
import { access, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { namingAmended } from './amended'
import { changedFiles } from './changed-files'
import { differing } from './differing'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { identity } from './identity'
import { asInput, PATHS_FROM_INPUT } from './pathspec'
import { sha } from './sha'
import { toldByHook } from './told-by-hook'
import { unstage } from './unstage'
import { why } from './why'

/** Commits what is staged, or only these paths, and gives the new commit. */
export async function commit(handle: CheckoutHandle, text: string, paths: string[] = []): Promise<string> {
  const message = await namingAmended(handle, text)
  const messageAndPaths = paths.length ? ['-m', message, '--only', ...PATHS_FROM_INPUT] : ['--file', '-']
  const input = paths.length ? asInput(paths) : message
  const args = [...(await identity(handle)), 'commit', '--quiet', ...messageAndPaths]

  const [hook] = await hooksOf(handle)
  const others = hook ? await changedBeside(handle, paths) : []
  const result = await git(handle, args, { input, timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (result.code !== 0) {
    // Git's own failures end with 128, but for a commit without changes.
    const isHooks = result.code === 1 && !/nothing (?:added )?to commit|no changes added/i.test(result.stdout)
    throw new GitError(
      hook && isHooks
        ? `The repository’s own check (${hook}) has refused the commit: ${toldByHook(result)}. Mend that in ${handle.display}, then retry.`
        : why(result),
    )
  }
  const taken = others.length ? await takeOut(handle, others) : []
  // With paths, git gives the hook an index of its own.
  if (!paths.length) await unstage(handle, taken)
  return (await sha(handle, 'HEAD')) ?? ''
}

/** The files that have changed and aren't meant for the commit. */
async function changedBeside(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const staged = ['diff', '--cached', '--name-only', '--no-renames', '-z']
  const meant = new Set(paths.length ? paths : (await must(handle, staged)).split('\0'))
  return (await changedFiles(handle)).map(({ path }) => path).filter(path => !meant.has(path))
}

/**
 * Makes the last commit anew when it has any of these files: a hook that formats the code may end with "git add --all", and would
 * publish what the user never committed. Gives those that it had.
 */
async function takeOut(handle: CheckoutHandle, others: readonly string[]): Promise<string[]> {
  const [, ...parents] = (await must(handle, ['rev-list', '--parents', '-1', 'HEAD'])).trim().split(' ')
  const [before] = parents
  const committed = new Set(before ? await differing(handle, before, 'HEAD') : [])
  const taken = others.filter(path => committed.has(path))
  if (!before || !taken.length) return []

  const index = join(handle.gitDir, 'plovin', 'commit.index')
  const own = { ...handle, env: { ...handle.env, GIT_INDEX_FILE: index } }
  try {
    await must(own, ['read-tree', 'HEAD'])
    await must(own, ['reset', '--quiet', ...PATHS_FROM_INPUT, before], { input: asInput(taken) })
    const tree = (await must(own, ['write-tree'])).trim()
    const message = await must(handle, ['log', '-1', '--format=%B'])
    const parentArgs = parents.flatMap(parent => ['-p', parent])
    const args = [...(await identity(handle)), 'commit-tree', tree, ...parentArgs, '-F', '-']
    const commit = (await must(handle, args, { input: message })).trim()
    await must(handle, ['reset', '--quiet', '--soft', commit])
  } finally {
    await rm(index, { force: true })
  }
  return taken
}

/** Programs of the repository that may refuse a commit, in the order in which git asks them. */
const HOOKS = ['pre-commit', 'prepare-commit-msg', 'commit-msg']

/** The names of such programs that the repository has. */
export async function hooksOf(handle: CheckoutHandle): Promise<string[]> {
  const { values } = await handle.settings()
  const folder = values.get('core.hookspath')?.at(-1) ?? join(handle.commonDir, 'hooks')
  const isProgram = await Promise.all(
    HOOKS.map(name =>
      access(resolve(handle.dir, folder, name), constants.X_OK).then(
        () => true,
        () => false,
      ),
    ),
  )
  return HOOKS.filter((_, index) => isProgram[index])
}
