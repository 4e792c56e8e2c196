// Tells whether a file still has all that stood in an earlier version of it.

import { type CheckoutHandle, git } from '../commands/git'
import { readBytesInside } from './read-inside'

/** Nobody types more into one file. In bytes. */
const LONGEST_TEXT = 1024 * 1024
/** Nobody types into more files while a program runs, and looking at each takes a moment. */
const MOST_FILES = 50

/**
 * Of these files, those whose text in this commit isn't whole in the folder any more. Somebody who only goes on writing while a
 * program runs has lost nothing.
 */
export async function filesWithLoss(
  handle: CheckoutHandle,
  commit: string,
  paths: readonly string[],
): Promise<string[]> {
  if (paths.length > MOST_FILES) return [...paths]
  const withLoss: string[] = []
  for (const path of paths) {
    const bytes = await readBytesInside(handle.dir, path).catch(() => null)
    const isText = bytes && bytes.length <= LONGEST_TEXT && !bytes.includes(0)
    const before = isText
      ? await git(handle, ['cat-file', 'blob', `${commit}:${path}`], { isPrivate: true })
      : null
    if (before?.code !== 0 || !hasAllLines(Buffer.from(bytes!).toString(), before.stdout)) withLoss.push(path)
  }
  return withLoss
}

/** Whether each line of the earlier text is still there, in the same order. More may have been written into it. */
function hasAllLines(text: string, earlierText: string): boolean {
  const lines = text.split('\n')
  let next = 0
  for (const earlierLine of earlierText.split('\n').map(line => line.trim())) {
    if (!earlierLine) continue
    const found = lines.findIndex((line, index) => index >= next && line.includes(earlierLine))
    if (found < 0) return false
    next = found + 1
  }
  return true
}
