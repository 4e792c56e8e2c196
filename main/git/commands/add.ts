// Puts the work tree's changes into the next commit, but for what nobody wants there.

import { join } from 'node:path'
import { NOT_WHOLE } from '../../../common/node/replace-file'
import { existingPaths, exists } from '../exists'
import { selfAndParents } from './add-ignored'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { asInput, literalPathsIfFew, PATHS_FROM_INPUT } from './pathspec'
import { someOf } from './some-of'
import { unstage } from './unstage'
import { why } from './why'

/** `git add` fails at a folder that is a repository without commits. */
const EMPTY_REPOSITORY = /'(.+)\/' does not have a commit checked out/

/** A .gitignore may cover a stage's own files, as one for all names with a dot does. Such files are added with `--force`. */
const REFUSED_AS_IGNORED = /^The following paths are ignored by one of your \.gitignore files/m

/** Other programs at work in the folder may delete a file between git's first look at it and its second. */
const VANISHED_FILE = /unable to stat '(.+)': No such file or directory/

/** Files with keys and passwords. */
const ENV_FILE = /(?:^|\/)\.env(?:rc)?(?:\..+)?$/i
/** Files that only show how to write such a file: they have no secrets. */
const EXAMPLE = /\.(?:example|sample|template|dist|defaults?|schema)$/i

export const isSecret = (path: string) => ENV_FILE.test(path) && !EXAMPLE.test(path)

/** The user's version of a file that was changed elsewhere as well. It lies beside the file until they have looked at it. */
const isRecovered = (path: string) => /\.recovered(?:-\d+)?(?:\/|$)/.test(path)

/** Never stored in the repository, not even when the state of the folder is saved. */
const isLeftOut = (path: string) => isSecret(path) || NOT_WHOLE.test(path)

/** Kept out of commits, unless it was committed before. */
export const isUnwanted = (path: string) => isLeftOut(path) || isRecovered(path)

/** Stages everything, or what is below these paths, and gives the staged files. Throws at a repository within this one. */
export async function add(handle: CheckoutHandle, paths?: readonly string[]): Promise<string[]> {
  const { staged, repositories } = await addPossible(handle, paths)
  ensureNoRepositories(repositories)
  return staged
}

/** Throws when there are any. An agent may have made them: of such a folder, a commit would hold only a link. */
export function ensureNoRepositories(folders: string[]): void {
  const [first, ...others] = folders
  if (!first) return
  throw new GitError(
    others.length
      ? `${someOf(folders)} are git repositories of their own, so their files can’t be committed. Delete their .git folders or add them to .gitignore, then retry.`
      : `${first} is a git repository of its own, so its files can’t be committed. Delete its .git folder or add it to .gitignore, then retry.`,
  )
}

/** Stages what can be staged, and names the folders that can't: they are git repositories themselves. */
export async function addPossible(
  handle: CheckoutHandle,
  paths?: readonly string[],
  isExcluded = isUnwanted,
): Promise<{ staged: string[]; repositories: string[] }> {
  const repositories = await stageChanges(handle, paths)
  const { staged, embedded } = await leaveOut(handle, isExcluded)
  return { staged, repositories: [...repositories, ...embedded] }
}

/** Stages for a saved state of the folder, which has the user's recovered versions of files, too. */
export const addUnfinished = (handle: CheckoutHandle) => addPossible(handle, undefined, isLeftOut)

/** The mode of an entry that stands for a commit of another repository. */
export const SUBMODULE_MODE = '160000'

/** Unstages new files that are to stay out, and repositories that aren't submodules. */
export async function leaveOut(
  handle: CheckoutHandle,
  isExcluded = isUnwanted,
): Promise<{ staged: string[]; embedded: string[] }> {
  const staged = await stagedFiles(handle)
  const links = staged.filter(file => file.isNewLink).map(file => file.path)
  const submodules = links.length ? await submodulePaths(handle) : []
  // Of an embedded repository a commit holds only a link: its files would reach no other computer.
  const embedded = links.filter(path => !submodules.includes(path))
  const unwanted = staged.filter(({ path, isNew }) => isNew && isExcluded(path)).map(file => file.path)
  const removed = [...embedded, ...unwanted]
  await unstage(handle, removed)
  return { staged: staged.map(file => file.path).filter(path => !removed.includes(path)), embedded }
}

/** Runs `git add`, and gives the folders that it refuses: repositories without commits. */
export async function stageChanges(handle: CheckoutHandle, paths?: readonly string[]): Promise<string[]> {
  const pathsToAdd = paths ? await presentOrTracked(handle, paths) : ['.']
  const skippedPaths = await staleSubmodules(handle)
  const emptyRepositories: string[] = []
  const options = ['--all', ...(handle.sparse ? ['--sparse'] : [])]

  // Each round leaves out what stopped git in the one before.
  while (pathsToAdd.length) {
    const input = asInput(pathsToAdd, skippedPaths)
    const args = ['add', ...options, ...PATHS_FROM_INPUT]
    const result = await git(handle, args, { input, timeoutMs: WORK_TREE_TIMEOUT_MS })
    if (result.code === 0) break
    const emptyRepository = EMPTY_REPOSITORY.exec(result.stderr)?.[1]
    const inTheWay = emptyRepository ?? VANISHED_FILE.exec(result.stderr)?.[1]
    if (emptyRepository) emptyRepositories.push(emptyRepository)
    if (inTheWay && !skippedPaths.includes(inTheWay)) {
      skippedPaths.push(inTheWay)
    } else if (paths && REFUSED_AS_IGNORED.test(result.stderr) && !options.includes('--force')) {
      options.push('--force')
    } else {
      throw new GitError(why(result))
    }
  }
  return emptyRepositories
}

/** `git add` refuses all paths when one neither exists nor is tracked, so such paths are left out. */
async function presentOrTracked(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const present = await existingPaths(handle.dir, paths)
  const missing = paths.filter(path => !present.includes(path))
  if (!missing.length) return [...paths]
  const files = (await must(handle, ['ls-files', '-z', ...literalPathsIfFew(missing)])).split('\0')
  const tracked = new Set(files.flatMap(selfAndParents))
  return [...present, ...missing.filter(path => tracked.has(path))]
}

interface StagedFile {
  path: string
  isNew: boolean
  /** A new link to another repository, also where a file was before. */
  isNewLink: boolean
}

async function stagedFiles(handle: CheckoutHandle): Promise<StagedFile[]> {
  const raw = await must(handle, ['diff', '--cached', '--raw', '--no-renames', '-z'])
  const entries = [...raw.matchAll(/:(\d+) (\d+) \S+ \S+ (\w)\0([^\0]+)\0/g)]
  return entries.map(([, oldMode, mode, change, path = '']) => ({
    path,
    isNew: change === 'A',
    isNewLink: mode === SUBMODULE_MODE && oldMode !== SUBMODULE_MODE,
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
      // It has its commits in its own place, not where `handle` may put new ones.
      const env = { ...handle.env, GIT_OBJECT_DIRECTORY: undefined }
      const submodule = { ...handle, env, dir: join(handle.dir, path) }
      const ahead = await git(submodule, ['merge-base', '--is-ancestor', recorded, 'HEAD'])
      return ahead.code === 0 ? [] : [path]
    }),
  )
  return stale.flat()
}
