// Looks after the user's unfinished work while others' programs run in the folder. What these have changed of it, or deleted, goes
// into git's stash as it was before: also when the application was killed meanwhile, or git failed.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { flushFiles } from '../../../common/node/flush.mjs'
import { replaceFile } from '../../../common/node/replace-file'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { sha } from '../commands/sha'
import { makeEntry } from '../commands/stash'
import { stashFilesAs } from './move-to-stash'
import { type Files, filesOfTree, treeOfFolder } from './own-index'
import { bringBackUnversioned, copyUnversioned } from './unversioned'
import { writtenFilesOf } from './written'

/** Repositories where this process has others' programs at work. */
const guardedRepositories = new Set<string>()

const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'guarded')

/** Keeps that entry while nothing else names it: an agent that clears up a history has git throw away all such things at once. */
const GUARD_REF = 'refs/worktree/plovin-guarded'

const LABEL = 'unfinished work as it was before an agent or a check'

/** `files`: everything in the folder, as a tree. False when it is looked after already. */
export async function saveFolderState(handle: CheckoutHandle, files: string): Promise<boolean> {
  if (guardedRepositories.has(handle.gitDir)) return false
  const entry = await makeEntry(handle, LABEL, files, 'HEAD^{tree}')
  await gitOrThrow(handle, ['update-ref', GUARD_REF, entry])
  await copyUnversioned(handle)
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), entry)
  guardedRepositories.add(handle.gitDir)
  return true
}

/** For work that has changed nothing: whatever is different now was saved by the user. */
export async function discardFolderState(handle: CheckoutHandle): Promise<void> {
  guardedRepositories.delete(handle.gitDir)
  await bringBackUnversioned(handle)
  await rm(markFile(handle), { force: true })
  await git(handle, ['update-ref', '-d', GUARD_REF])
}

/** After a process that was killed. Where it fails, the next job tries again. */
export async function recoverFolderState(handle: CheckoutHandle): Promise<void> {
  if (!guardedRepositories.has(handle.gitDir)) await stashChangedWork(handle).catch(() => {})
}

/** Gives the name of the entry. Null: there was nothing to keep. */
export async function stashChangedWork(handle: CheckoutHandle): Promise<string | null> {
  guardedRepositories.delete(handle.gitDir)
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (entry === null) return null
  const savedCommit = entry && (await sha(handle, entry))
  const lost = savedCommit ? await changedSince(handle, entry) : []
  if (lost.length) await stashFilesAs(handle, LABEL, lost, entry)
  await discardFolderState(handle)
  return lost.length ? `plovin: ${LABEL}` : null
}

/** The files with unfinished work that aren’t as they were in that entry. */
async function changedSince(handle: CheckoutHandle, entry: string): Promise<string[]> {
  const committed = await filesOfTree(handle, `${entry}^1`)
  const savedFiles = await filesOfTree(handle, entry)
  const currentFiles = await filesOfTree(handle, await treeOfFolder(handle))
  const writtenFiles = writtenFilesOf(handle.gitDir)
  const changed = [...new Set([...savedFiles.keys(), ...currentFiles.keys()])].filter(
    path => savedFiles.get(path) !== currentFiles.get(path),
  )
  const lost = changed.filter(path => {
    const content = savedFiles.get(path)
    return content && content !== committed.get(path) && content !== writtenFiles.get(path)
  })
  noteWritten(handle, changed, currentFiles)
  await flushFiles(changed.filter(path => currentFiles.has(path)).map(path => join(handle.dir, path)))
  return lost
}

/** These files are as others' programs have left them, or as a commit has them that is found again. */
export function noteWritten({ gitDir }: CheckoutHandle, paths: readonly string[], files: Files): void {
  const writtenFiles = writtenFilesOf(gitDir)
  for (const path of paths) writtenFiles.set(path, files.get(path) ?? '')
}
