// Keeps in mind what the user's unfinished work was like before others' programs run in the folder. When those can't be
// cleaned up after, since the application was killed or git fails, what they have changed of it goes into git's stash.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { differing } from '../commands/differing'
import { type CheckoutHandle, must } from '../commands/git'
import { sha } from '../commands/sha'
import { storable, store } from '../commands/stash'
import { treeOfFolder } from './own-index'

/** Those of this process, by repository. */
const begun = new Set<string>()

const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'guarded')

/** `files`: everything in the folder, as a tree. */
export async function rememberFolder(handle: CheckoutHandle, files: string): Promise<void> {
  const entry = await storable(handle, LABEL, files, 'HEAD^{tree}')
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), entry)
  begun.add(handle.gitDir)
}

const LABEL = 'unfinished work as it was before an agent or a check'

export async function forgetFolder(handle: CheckoutHandle): Promise<void> {
  begun.delete(handle.gitDir)
  await rm(markFile(handle), { force: true })
}

/** After a process that was killed. Where it fails, the next job tries again. */
export async function recoverFolder(handle: CheckoutHandle): Promise<void> {
  if (!begun.has(handle.gitDir)) await keepChanged(handle).catch(() => {})
}

export async function keepChanged(handle: CheckoutHandle): Promise<void> {
  begun.delete(handle.gitDir)
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (entry === null) return
  if (entry && (await sha(handle, entry))) {
    const args = [
      'diff-tree',
      '-r',
      '--name-only',
      '--no-renames',
      '--diff-filter=d',
      '-z',
      `${entry}^1`,
      entry,
    ]
    const unfinished = (await must(handle, args)).split('\0').filter(Boolean)
    const changed = new Set(
      unfinished.length ? await differing(handle, entry, await treeOfFolder(handle)) : [],
    )
    if (unfinished.some(path => changed.has(path))) await store(handle, LABEL, entry)
  }
  await forgetFolder(handle)
}
