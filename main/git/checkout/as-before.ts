// Looks after the user's unfinished work while others' programs run in the folder. What these have changed of it, or deleted, goes
// into git's stash as it was before: also when the application was killed meanwhile, or git failed.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { flushFiles } from '../../../common/node/flush.mjs'
import { replaceFile } from '../../../common/node/replace-file'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { sha } from '../commands/sha'
import { makeEntry } from '../commands/stash'
import { keep } from './move-to-stash'
import { type Files, filesIn, treeOfFolder } from './own-index'
import { bringBackUnversioned, copyUnversioned } from './unversioned'
import { writtenIn } from './written'

/** Repositories where this process has others' programs at work. */
const begun = new Set<string>()

const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'guarded')

/** Keeps that entry while nothing else names it: an agent that clears up a history has git throw away all such things at once. */
const HELD = 'refs/worktree/plovin-guarded'

const LABEL = 'unfinished work as it was before an agent or a check'

/** `files`: everything in the folder, as a tree. False when it is looked after already. */
export async function rememberFolder(handle: CheckoutHandle, files: string): Promise<boolean> {
  if (begun.has(handle.gitDir)) return false
  const entry = await makeEntry(handle, LABEL, files, 'HEAD^{tree}')
  await gitOrThrow(handle, ['update-ref', HELD, entry])
  await copyUnversioned(handle)
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), entry)
  begun.add(handle.gitDir)
  return true
}

/** For work that has changed nothing: whatever is different now was saved by the user. */
export async function forgetFolder(handle: CheckoutHandle): Promise<void> {
  begun.delete(handle.gitDir)
  await bringBackUnversioned(handle)
  await rm(markFile(handle), { force: true })
  await git(handle, ['update-ref', '-d', HELD])
}

/** After a process that was killed. Where it fails, the next job tries again. */
export async function recoverFolder(handle: CheckoutHandle): Promise<void> {
  if (!begun.has(handle.gitDir)) await keepChanged(handle).catch(() => {})
}

/** Gives the name of the entry. Null: there was nothing to keep. */
export async function keepChanged(handle: CheckoutHandle): Promise<string | null> {
  begun.delete(handle.gitDir)
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (entry === null) return null
  const isThere = entry && (await sha(handle, entry))
  const lost = isThere ? await changedSince(handle, entry) : []
  if (lost.length) await keep(handle, LABEL, lost, entry)
  await forgetFolder(handle)
  return lost.length ? `plovin: ${LABEL}` : null
}

/** The files with unfinished work that aren’t as they were in that entry. */
async function changedSince(handle: CheckoutHandle, entry: string): Promise<string[]> {
  const committed = await filesIn(handle, `${entry}^1`)
  const before = await filesIn(handle, entry)
  const now = await filesIn(handle, await treeOfFolder(handle))
  const known = writtenIn(handle.gitDir)
  const changed = [...new Set([...before.keys(), ...now.keys()])].filter(
    path => before.get(path) !== now.get(path),
  )
  const lost = changed.filter(path => {
    const content = before.get(path)
    return content && content !== committed.get(path) && content !== known.get(path)
  })
  noteWritten(handle, changed, now)
  await flushFiles(changed.filter(path => now.has(path)).map(path => join(handle.dir, path)))
  return lost
}

/** These files are as others' programs have left them, or as a commit has them that is found again. */
export function noteWritten({ gitDir }: CheckoutHandle, paths: readonly string[], files: Files): void {
  const known = writtenIn(gitDir)
  for (const path of paths) known.set(path, files.get(path) ?? '')
}
