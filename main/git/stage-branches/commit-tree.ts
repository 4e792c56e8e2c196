import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { add } from '../commands/add'
import { commit } from '../commands/commit'
import { type CheckoutHandle, git, must } from '../commands/git'
import { unstage } from '../commands/unstage'

export interface TreeOptions {
  /** Commits only what is below these paths. Without them, everything. */
  paths?: string[]
  /** Contents for the commit, by path. The folder's files stay as they are. */
  overrides?: Record<string, string>
  /** Files that are committed only once: as long as the branch lacks them. Later changes stay out of the commit. */
  keep?: string[]
  /** Files and folders that stay out of the commit. */
  leaveOut?: readonly string[]
}

/** Commits the folder's changes, and gives the new commit. Null: there was nothing to commit. */
export async function commitTree(
  handle: CheckoutHandle,
  message: string,
  { paths, overrides = {}, keep = [], leaveOut = [] }: TreeOptions = {},
): Promise<string | null> {
  const staged = await add(handle, paths)
  const wasCommitted = await Promise.all(keep.map(path => isCommitted(handle, path)))
  // The pipeline file has commits of its own on the base branch.
  const excludedPaths = [PIPELINE_FILE_PATH, ...leaveOut, ...keep.filter((_, index) => wasCommitted[index])]
  const excluded = staged.filter(isBelow(excludedPaths))
  await unstage(handle, excluded)

  const remaining = staged.filter(file => !excluded.includes(file))
  const changed = paths ? remaining.filter(isBelow(paths)) : remaining
  const overridden = Object.entries(overrides)
  if (!changed.length && !overridden.length) return null
  for (const [path, content] of overridden) await stageOverride(handle, path, content)
  if (!changed.length && (await git(handle, ['diff', '--cached', '--quiet'])).code === 0) return null

  // The user may have staged other files, too: then the commit names those that it is for. Of named files, git commits
  // what the folder has, so they can't be named when `overrides` gives some of them another content.
  const isForAllStaged = overridden.length > 0 || changed.length === remaining.length
  return commit(handle, message, isForAllStaged ? [] : changed)
}

/** Gives a test whether a file is one of these paths, or below one. */
export const isBelow = (folders: readonly string[]) => (file: string) =>
  folders.some(path => file === path || file.startsWith(`${path}/`))

/** Stages a content for a path without writing the file. */
async function stageOverride(handle: CheckoutHandle, path: string, content: string): Promise<void> {
  const blob = await must(handle, ['hash-object', '-w', '--stdin', `--path=${path}`], {
    input: content,
  })
  await must(handle, ['update-index', '--add', '--cacheinfo', `100644,${blob.trim()},${path}`])
}

const isCommitted = async (handle: CheckoutHandle, path: string): Promise<boolean> =>
  (await git(handle, ['cat-file', '-e', `HEAD:${path}`])).code === 0
