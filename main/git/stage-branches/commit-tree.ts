import { join } from 'node:path'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { isKeyFile } from '../checkout/key-files'
import { filesInFolder, filesOfTree, inOwnIndex } from '../checkout/own-index'
import { withUsersIndex } from '../checkout/users-index'
import { forgetCommitted, noteWritten, uncommittedChanges, unnamedAmong } from '../checkout/written'
import { ensureNoRepositories, isUnwanted, SUBMODULE_MODE } from '../commands/add'
import { commit, hooksOf } from '../commands/commit'
import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { literalPaths } from '../commands/pathspec'
import { stageFiles } from '../commands/stage-files'
import { UNNAMED_KEY } from '../commands/whose-commits'

export interface TreeOptions {
  /** Commits only what is below these paths. Without them, everything that may be committed. */
  paths?: readonly string[]
  /** Files and folders that stay out of the commit. */
  leaveOut?: readonly string[]
  /** Files that a person has agreed to: they were shown the names. They are committed whoever has written them. */
  agreed?: readonly string[]
}

/**
 * Commits what the application and its agents have written, and gives the new commit. What the user has changed, or staged,
 * stays as it is. Null: there was nothing to commit.
 */
export async function commitTree(
  handle: CheckoutHandle,
  message: string,
  { paths, leaveOut = [], agreed = [] }: TreeOptions = {},
): Promise<string | null> {
  const isInScope = paths ? isBelow(paths) : () => true
  // The pipeline file has commits of its own on the base branch.
  const isLeftOut = isBelow([PIPELINE_FILE_PATH, ...leaveOut])

  const { own, users, repositories } = await uncommittedChanges(handle)
  ensureNoRepositories(repositories.filter(isInScope))
  const documents = users.length ? await documentsAmong(handle, users, paths) : []
  const hiddenDocuments = paths ? await ignoredDocuments(handle, paths) : []
  const files = [...own, ...agreed, ...documents, ...hiddenDocuments].filter(
    path => isInScope(path) && !isLeftOut(path),
  )
  await ensureFetchable(handle, agreed)
  await ensureNoKeys(
    handle,
    users.filter(path => agreed.includes(path)),
  )
  const unnamed = unnamedAmong(handle, files).filter(path => !agreed.includes(path))
  const text = [message, ...unnamed.map(path => `${UNNAMED_KEY}: ${encodeURI(path)}`)].join('\n')
  return files.length ? commitFromFolder(handle, text, [...new Set(files)]) : null
}

/** Throws when one of these is a submodule with a commit that nobody else has: whoever gets the product couldn't fetch it. */
async function ensureFetchable(handle: CheckoutHandle, paths: readonly string[]): Promise<void> {
  if (!paths.length) return
  const committed = await filesOfTree(handle, 'HEAD')
  for (const path of paths) {
    if (!committed.get(path)?.startsWith(SUBMODULE_MODE)) continue
    const submodule = { ...handle, dir: join(handle.dir, path) }
    const { code, stdout } = await git(submodule, ['branch', '--remotes', '--contains', 'HEAD'])
    if (code === 0 && !stdout.trim()) {
      throw new GitError(
        `${path} has commits that only you have. Push them from that folder first, or leave it out.`,
      )
    }
  }
}

/** Throws when one of the user's files is new and a private key. An agent may have written one for the product itself. */
async function ensureNoKeys(handle: CheckoutHandle, paths: readonly string[]): Promise<void> {
  if (!paths.length) return
  const committed = await filesOfTree(handle, 'HEAD')
  const key = paths.find(path => !committed.has(path) && isKeyFile(handle.dir, path))
  if (key) {
    throw new GitError(`${key} is a private key: whoever gets the repository could use it. Leave it out.`)
  }
}

/** Gives a test whether a file is one of these paths, or below one. */
export const isBelow = (folders: readonly string[]) => (file: string) =>
  folders.some(path => file === path || file.startsWith(`${path}/`))

/**
 * Of the files that the user has changed, the stages' own documents: what is written into them by hand belongs to them. New
 * files beside them are the user's drafts, unless they are where a document has to be.
 */
async function documentsAmong(
  handle: CheckoutHandle,
  files: readonly string[],
  places: readonly string[] = [],
): Promise<string[]> {
  const candidates = files.filter(isBelow(['.vask']))
  if (!candidates.length) return []
  const committed = await filesOfTree(handle, 'HEAD')
  return candidates.filter(path => committed.has(path) || places.includes(path))
}

/** A .gitignore may cover a stage's own documents, as one for all names with a dot does. They are committed all the same. */
async function ignoredDocuments(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const { stdout } = await git(handle, ['check-ignore', '-z', '--stdin'], { input: paths.join('\0') })
  const ignoredPaths = stdout.split('\0').filter(Boolean)
  if (!ignoredPaths.length) return []
  const files = (await must(handle, ['ls-files', '--others', '-z', ...literalPaths(ignoredPaths)])).split(
    '\0',
  )
  return files.filter(path => path && !path.endsWith('/') && !isUnwanted(path))
}

/** Commits these files as the folder has them. Null: they are as in the last commit. */
async function commitFromFolder(
  handle: CheckoutHandle,
  message: string,
  files: readonly string[],
): Promise<string | null> {
  const newCommit = await withUsersIndex(handle, () =>
    inOwnIndex(handle, async own => {
      await must(own, ['read-tree', '--reset', '--no-sparse-checkout', 'HEAD'])
      await stageFiles(own, files)
      const isSame = (await git(own, ['diff', '--cached', '--quiet'])).code === 0
      return isSame ? null : commit(own, message)
    }),
  )
  if (!newCommit) return null
  const committed = await filesOfTree(handle, newCommit)
  forgetCommitted(handle, committed)
  if ((await hooksOf(handle)).length) {
    // A hook may have formatted these files in the folder only. That is for the next commit.
    const current = await filesInFolder(handle)
    const formatted = files.filter(path => current.get(path) !== committed.get(path))
    noteWritten(handle, formatted, current)
  }
  return newCommit
}
