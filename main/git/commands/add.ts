// Puts the work tree's changes into the next commit, but for what nobody wants there.

import { join } from 'node:path'
import { NOT_WHOLE } from '../../../common/node/replace-file'
import { existingPaths, exists } from '../exists'
import { selfAndParents } from './add-ignored'
import { type CheckoutHandle, git, gitOrThrow, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { asInput, literalPathsIfFew, PATHS_FROM_INPUT } from './pathspec'
import { someOf } from './some-of'
import { unstage } from './unstage'
import { whyFailed } from './why'

/** Git doesn't take a repository without commits, and stops there. */
const EMPTY_REPOSITORY = /'(.+)\/' does not have a commit checked out/

/** The user may have every name ignored that begins with a dot; what is asked for by name is a stage's own. */
const REFUSED_AS_IGNORED = /^The following paths are ignored by one of your \.gitignore files/m

/** Other programs at work in the folder may delete a file between git's first look at it and its second. */
const VANISHED_FILE = /unable to stat '(.+)': No such file or directory/

/** Keys and passwords live there. Files that show how to write one are for everybody. */
const ENV_FILE = /(?:^|\/)\.env(?:rc)?(?:\..+)?$/i
const EXAMPLE = /\.(?:example|sample|template|dist|defaults?|schema)$/i

export const isSecret = (path: string) => ENV_FILE.test(path) && !EXAMPLE.test(path)

/**
 * What we were writing when the application ended: half a file, beside the one that it was to replace. Earlier versions gave it a
 * name that a user's own file may have, too, but hardly in this folder.
 */
const isUnwritten = (path: string) => NOT_WHOLE.test(path) || /^\.vask\/.*\.\d+\.tmp$/.test(path)

/** The user's version of a file that has changed elsewhere, too, which lies beside it until they have looked. */
const isRecovered = (path: string) => /\.recovered(?:-\d+)?(?:\/|$)/.test(path)

/** Not even among what is remembered of the folder. */
const isLeftOut = (path: string) => isSecret(path) || isUnwritten(path)

/** In a commit, when it is new there. */
export const isUnwanted = (path: string) => isLeftOut(path) || isRecovered(path)

/** Everything, or what is below these paths. Gives the files of the next commit. */
export async function add(handle: CheckoutHandle, paths?: readonly string[]): Promise<string[]> {
  const { staged, repositories } = await addPossible(handle, paths)
  const [first, ...others] = repositories
  if (!first) return staged
  throw new GitError(
    others.length
      ? `${someOf(repositories)} are git repositories of their own, so their files can’t be committed. Delete their .git folders or add them to .gitignore, then retry.`
      : `${first} is a git repository of its own, so its files can’t be committed. Delete its .git folder or add it to .gitignore, then retry.`,
  )
}

/** The same, with the folders that are repositories themselves left where they are. */
export async function addPossible(
  handle: CheckoutHandle,
  paths?: readonly string[],
  isExcluded = isUnwanted,
): Promise<{ staged: string[]; repositories: string[] }> {
  const repositories = await stageChanges(handle, paths)
  const { staged, embedded } = await leaveOut(handle, isExcluded)
  return { staged, repositories: [...repositories, ...embedded] }
}

/** The same for what no commit gets: the user's versions that lie beside their files are the only ones there are. */
export const addUnfinished = (handle: CheckoutHandle) => addPossible(handle, undefined, isLeftOut)

/** A link to a commit of another repository. */
export const SUBMODULE_MODE = '160000'

/** Takes out of the next commit what is new in it and nobody wants there. */
export async function leaveOut(
  handle: CheckoutHandle,
  isExcluded = isUnwanted,
): Promise<{ staged: string[]; embedded: string[] }> {
  const staged = await stagedFiles(handle)
  const links = staged.filter(file => file.isNewLink).map(file => file.path)
  const submodules = links.length ? await submodulePaths(handle) : []
  // Their files would be in no commit, and on no other machine.
  const embedded = links.filter(path => !submodules.includes(path))
  const unwanted = staged.filter(({ path, isNew }) => isNew && isExcluded(path)).map(file => file.path)
  const removed = [...embedded, ...unwanted]
  await unstage(handle, removed)
  return { staged: staged.map(file => file.path).filter(path => !removed.includes(path)), embedded }
}

/** Gives the repositories without commits, which git can't take. */
export async function stageChanges(handle: CheckoutHandle, paths?: readonly string[]): Promise<string[]> {
  const pathsToAdd = paths ? await presentOrTracked(handle, paths) : ['.']
  const skippedPaths = await staleSubmodules(handle)
  const repositories: string[] = []
  const options = ['--all', ...(handle.sparse ? ['--sparse'] : [])]
  while (pathsToAdd.length) {
    const input = asInput(pathsToAdd, skippedPaths)
    const args = ['add', ...options, ...PATHS_FROM_INPUT]
    const result = await git(handle, args, { input, timeoutMs: WORK_TREE_TIMEOUT_MS })
    if (result.code === 0) break
    const emptyRepository = EMPTY_REPOSITORY.exec(result.stderr)?.[1]
    const inTheWay = emptyRepository ?? VANISHED_FILE.exec(result.stderr)?.[1]
    if (emptyRepository) repositories.push(emptyRepository)
    if (inTheWay && !skippedPaths.includes(inTheWay)) {
      skippedPaths.push(inTheWay)
    } else if (paths && REFUSED_AS_IGNORED.test(result.stderr) && !options.includes('--force')) {
      options.push('--force')
    } else {
      throw new GitError(whyFailed(result))
    }
  }
  return repositories
}

/** Git refuses all paths when one is neither there nor tracked. */
async function presentOrTracked(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const present = await existingPaths(handle.dir, paths)
  const missing = paths.filter(path => !present.includes(path))
  if (!missing.length) return [...paths]
  const files = (await gitOrThrow(handle, ['ls-files', '-z', ...literalPathsIfFew(missing)])).split('\0')
  const tracked = new Set(files.flatMap(selfAndParents))
  return [...present, ...missing.filter(path => tracked.has(path))]
}

async function stagedFiles(handle: CheckoutHandle) {
  const raw = await gitOrThrow(handle, ['diff', '--cached', '--raw', '--no-renames', '-z'])
  const entries = [...raw.matchAll(/:(\d+) (\d+) \S+ \S+ (\w)\0([^\0]+)\0/g)]
  return entries.map(([, before, mode, change, path = '']) => ({
    path,
    isNew: change === 'A',
    /** Also in the place of a file. */
    isNewLink: mode === SUBMODULE_MODE && before !== SUBMODULE_MODE,
  }))
}

async function submodulePaths(handle: CheckoutHandle): Promise<string[]> {
  const args = ['config', '--file', '.gitmodules', '-z', '--get-regexp', '^submodule\\..*\\.path$']
  const { stdout } = await git(handle, args)
  return stdout.split('\0').map(entry => entry.slice(entry.indexOf('\n') + 1))
}

/**
 * Submodules that aren't ahead of what the branch records. Git leaves their folders as they are when it switches
 * branches, and committing that would take back what somebody else has updated.
 */
async function staleSubmodules(handle: CheckoutHandle): Promise<string[]> {
  if (!(await exists(join(handle.dir, '.gitmodules')))) return []
  const { stdout } = await git(handle, ['diff-files', '-z', '--no-abbrev', '--ignore-submodules=dirty'])
  const movedSubmodules = [...stdout.matchAll(/:160000 160000 (\S+) \S+ M\0([^\0]+)/g)]
  const stale = await Promise.all(
    movedSubmodules.map(async ([, recorded = '', path = '']) => {
      const submodule = { ...handle, dir: join(handle.dir, path) }
      const ahead = await git(submodule, ['merge-base', '--is-ancestor', recorded, 'HEAD'])
      return ahead.code === 0 ? [] : [path]
    }),
  )
  return stale.flat()
}
