// Keeps unfinished files out of the way while branches are switched. They wait inside the repository's own folder, so
// that neither a full disk nor a crash can lose them: what a stopped process left there comes back with the next job.

import { cp, mkdir, readdir, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { move as rename } from '../../../common/node/move.mjs'
import { type ChangedFile, changedFiles } from '../commands/changed-files'
import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { someOf } from '../commands/some-of'
import { exists } from '../exists'
import { placeInside } from './place-inside'

const MANY = 100

const waitingRoom = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'aside')

/** Leaves the committed state of these files behind, and gives the step that puts them back as they were. */
export async function putAside(handle: CheckoutHandle, files: ChangedFile[]) {
  const room = waitingRoom(handle)
  const gone: string[] = []
  // A repository within the repository stays where it is.
  const own = files.filter(file => !file.path.endsWith('/'))
  const putBack = async () => {
    const paths = own.map(file => file.path)
    // What somebody has saved there meanwhile is newer. Where git can't tell, nothing is written over.
    const changed = paths.length ? await changedAmong(handle, paths).catch(() => own) : []
    const saved = new Set(changed.map(file => file.path))
    await bringBack(handle, saved)
    for (const path of gone) if (!saved.has(path)) await rm(join(handle.dir, path), { force: true })
  }
  try {
    for (const { path } of own) {
      const from = join(handle.dir, path)
      if (await exists(from)) await move(from, join(room, path))
      else gone.push(path)
    }
    await restoreCommitted(
      handle,
      own.filter(file => !file.untracked).map(file => file.path),
    )
  } catch (error) {
    await putBack()
    throw new GitError(`Couldn’t set the stage’s files aside: ${messageOf(error)}`)
  }
  return putBack
}

async function restoreCommitted(handle: CheckoutHandle, paths: string[]): Promise<void> {
  if (!paths.length) return
  const from = ['--pathspec-from-file=-', '--pathspec-file-nul']
  await must(handle, ['--literal-pathspecs', 'restore', '--source=HEAD', '--staged', '--worktree', ...from], {
    input: paths.join('\0'),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
}

/** Whatever waits takes its place again, over the branch's own version: that one is committed. What has changed stays. */
async function bringBack(handle: CheckoutHandle, changed: ReadonlySet<string>): Promise<void> {
  const room = waitingRoom(handle)
  const stuck: string[] = []
  for (const path of await filesBelow(room)) {
    const taken = changed.has(path) && (await exists(join(handle.dir, path)))
    const place = taken ? `${path}.recovered` : path
    try {
      await move(join(room, path), await placeInside(handle, place))
    } catch {
      stuck.push(path)
    }
  }
  if (stuck.length)
    throw new GitError(`${someOf(stuck)} can’t be put back into ${handle.display}. It waits in ${room}.`)
  await rm(room, { recursive: true, force: true })
}

/** What a process left that ended in between. What was changed since then stays, and has the older file beside it. */
export async function recoverFiles(handle: CheckoutHandle): Promise<void> {
  const files = await filesBelow(waitingRoom(handle))
  if (!files.length) return
  const changed = await changedAmong(handle, files)
  await bringBack(handle, new Set(changed.map(file => file.path))).catch(() => {})
}

/** A command line has an end: then git looks at the whole folder. */
const changedAmong = (handle: CheckoutHandle, files: string[]): Promise<ChangedFile[]> =>
  changedFiles(handle, files.length > MANY ? [] : files)

async function filesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries
    .filter(entry => !entry.isDirectory())
    .map(entry => relative(folder, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
}

async function move(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true })
  try {
    await rename(from, to)
  } catch (error) {
    // The repository's folder may be on another disk than the work tree.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await cp(from, to, { verbatimSymlinks: true, preserveTimestamps: true })
    await rm(from)
  }
}
