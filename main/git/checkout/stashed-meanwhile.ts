// Notices when somebody runs “git stash” while an agent works in the same folder. That takes along what the agent has written by
// then, and the rest would be committed as if it were all.

import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { isOwnEntry, stashEntries } from '../commands/stash'
import { changedPaths, type Files, filesInFolder, filesOfTree } from './own-index'
import type { Suspects } from './unnamed-files'
import { noteWritten } from './written'

interface StateBefore {
  /** Of the stash, as `stashEntries` gives them. */
  entries: readonly string[]
  /** A tree with everything in the folder. */
  files: string
}

/** Throws when an agent's work is in an entry that was made since. Once it is back in the folder, it is known for the agent's. */
export async function ensureNotStashed(
  handle: CheckoutHandle,
  before: StateBefore,
  suspects: Suspects,
): Promise<void> {
  const newEntries = (await stashEntries(handle)).filter(
    entry => !before.entries.includes(entry) && !isOwnEntry(entry),
  )
  if (!newEntries.length) return
  const filesBefore = await filesOfTree(handle, before.files)
  const filesNow = await filesInFolder(handle)
  for (const entry of newEntries) {
    const stashedFiles = await filesOfEntry(handle, entry.split(' ', 1)[0]!)
    const missing = [...stashedFiles].flatMap(([path, content]) =>
      [filesBefore, filesNow].some(files => files.get(path) === content) ? [] : path,
    )
    // Each by itself: “git stash” has just written them all at once, as a program of the agent would.
    const agentsFiles = missing.filter(path => suspects([path])(path) === 'agent')
    if (!agentsFiles.length) continue
    noteWritten(handle, agentsFiles, stashedFiles)
    throw new GitError(
      `Somebody has run “git stash” in ${handle.display}, which took ${someOf(agentsFiles)} away from the agent. Run “git stash pop” there, then retry.`,
    )
  }
}

/** The files that the entry would bring back, new ones too. */
async function filesOfEntry(handle: CheckoutHandle, entry: string): Promise<Files> {
  const files = await filesOfTree(handle, entry)
  const changed = changedPaths(await filesOfTree(handle, `${entry}^1`), files)
  // Git keeps new files in a third parent.
  const newFiles = (await sha(handle, `${entry}^3`)) ? await filesOfTree(handle, `${entry}^3`) : []
  return new Map([
    ...changed.flatMap(path => (files.has(path) ? [[path, files.get(path)!] as const] : [])),
    ...newFiles,
  ])
}
