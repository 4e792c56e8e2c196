import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { add } from '../commands/add'
import { commit } from '../commands/commit'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { unstage } from '../commands/unstage'

/** Where a project's pipeline stands in its repository. */

export interface TreeOptions {
  /** Only what is below these paths; everything without them. */
  paths?: string[]
  /** What a path holds in the commit, whatever its file says. */
  overrides?: Record<string, string>
  /** Files that stay as they were committed last, when they were. */
  keep?: string[]
  /** What stays out of the commit, whatever has changed there. */
  leaveOut?: readonly string[]
}

/** Commits the work tree and gives the new commit; null when there is nothing to commit. */
export async function commitTree(
  handle: CheckoutHandle,
  text: string,
  { paths, overrides = {}, keep = [], leaveOut = [] }: TreeOptions = {},
): Promise<string | null> {
  const staged = await add(handle, paths)
  const committed = await Promise.all(keep.map(path => isCommitted(handle, path)))
  // The pipeline file has commits of its own on the base branch.
  const left = [PIPELINE_FILE_PATH, ...leaveOut, ...keep.filter((_, at) => committed[at])]
  const out = staged.filter(isBelow(left))
  await unstage(handle, out)
  const kept = staged.filter(file => !out.includes(file))
  const changed = paths ? kept.filter(isBelow(paths)) : kept
  const others = Object.entries(overrides)
  if (!changed.length && !others.length) return null
  for (const [path, content] of others) await stageOverride(handle, path, content)
  if (!changed.length && (await git(handle, ['diff', '--cached', '--quiet'])).code === 0) return null
  // The user may have staged more than these.
  return commit(handle, text, others.length || changed.length === kept.length ? [] : changed)
}

export const isBelow = (folders: readonly string[]) => (file: string) =>
  folders.some(path => file === path || file.startsWith(`${path}/`))

async function stageOverride(handle: CheckoutHandle, path: string, content: string): Promise<void> {
  const blob = await gitOrThrow(handle, ['hash-object', '-w', '--stdin', `--path=${path}`], {
    input: content,
  })
  await gitOrThrow(handle, ['update-index', '--add', '--cacheinfo', `100644,${blob.trim()},${path}`])
}

const isCommitted = async (handle: CheckoutHandle, path: string): Promise<boolean> =>
  (await git(handle, ['cat-file', '-e', `HEAD:${path}`])).code === 0
