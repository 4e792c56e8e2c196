// Finds files that a program has only put into another form, as a formatter does with a README. Nobody's new words are
// in them: one that was committed goes into the next commit, as the product's own check of its format would fail
// without it, and one with unfinished work of the user stays theirs.

import { type CheckoutHandle, git } from '../commands/git'
import type { Files } from './own-index'

export const isPaper = (path: string): boolean => /\.(?:md|markdown|rst|adoc|txt)$/i.test(path)

/** Of these files, those with the same text in both states, whatever its form. */
export async function reformatted(
  handle: CheckoutHandle,
  paths: readonly string[],
  before: Files,
  after: Files,
): Promise<string[]> {
  const textOf = async (path: string, content: string) => {
    const id = content.slice(content.indexOf(' ') + 1)
    const { code, stdout } = await git(handle, ['cat-file', 'blob', id], { isPrivate: true })
    if (code !== 0) return null
    // In code and data, other signs count, too: "a + b" isn't "a - b".
    return isPaper(path) ? stdout.match(/[\p{L}\p{N}]+/gu)?.join(' ') : stdout.replace(/[\s'"`,;]+/g, '')
  }
  const found: string[] = []
  for (const path of paths) {
    const earlier = before.get(path)
    const current = after.get(path)
    if (!earlier || !current) continue
    const text = await textOf(path, earlier)
    if (text && text === (await textOf(path, current))) found.push(path)
  }
  return found
}
