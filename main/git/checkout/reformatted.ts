// Finds papers that a program has only put into another form, as a formatter does with a README. Nobody's new words are in them,
// and without them the product's own check of its format would fail.

import { type CheckoutHandle, must } from '../commands/git'
import type { Files } from './own-index'

const PAPER = /\.(?:md|markdown|rst|adoc|txt)$/i

/** Of these files, those with the same words in both states. */
export async function reformatted(
  handle: CheckoutHandle,
  paths: readonly string[],
  before: Files,
  after: Files,
): Promise<string[]> {
  const wordsOf = async (content: string) => {
    const id = content.slice(content.indexOf(' ') + 1)
    const text = await must(handle, ['cat-file', 'blob', id], { isPrivate: true })
    return text.match(/[\p{L}\p{N}]+/gu)?.join(' ')
  }
  const found: string[] = []
  for (const path of paths) {
    const earlier = before.get(path)
    const current = after.get(path)
    if (!PAPER.test(path) || !earlier || !current) continue
    if ((await wordsOf(earlier)) === (await wordsOf(current))) found.push(path)
  }
  return found
}
