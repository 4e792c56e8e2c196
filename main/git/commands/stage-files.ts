import { existingPaths } from '../exists'
import { quotedNames } from './byte-names'
import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from './git'
import { removeFromIndex } from './unstage'

/** Stages these files as the folder has them, and nothing else. One that isn't there anymore is deleted. */
export async function stageFiles(handle: CheckoutHandle, files: readonly string[]): Promise<void> {
  const presentFiles = await existingPaths(handle.dir, files)
  const present = new Set(presentFiles)
  // Deletions come first: a folder may have taken the place of a file.
  await removeFromIndex(
    handle,
    files.filter(path => !present.has(path)),
  )
  await stageUnreadable(handle, files)
  if (!presentFiles.length) return
  // "git add" compares each path with each file, which takes minutes for some ten thousand.
  await must(handle, ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], {
    input: presentFiles.toSorted().join('\0'),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
}

async function stageUnreadable(handle: CheckoutHandle, files: readonly string[]): Promise<void> {
  const list = ['ls-files', '--others', '--modified', '--exclude-standard']
  const names = await quotedNames(handle, list, files)
  if (!names.length) return
  await must(handle, ['update-index', '--add', '--remove', '--stdin'], { input: names.join('\n') })
}
