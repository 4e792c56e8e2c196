// Reads from git's own files which commit a branch or HEAD stands at. It is asked before nearly everything, and reading
// a line takes a hundredth of the time that git needs to start. What git or the user changes counts at once: nothing is
// kept.

import { readFile, realpath } from 'node:fs/promises'
import { join, normalize } from 'node:path'
import { exists } from '../exists'
import type { CheckoutHandle } from './execute'

/** References that always stand for a commit. A tag may stand for something else. */
const BRANCH_OR_HEAD = /^(?:\w+_)?HEAD$|^refs\/(?:heads|remotes|plovin)\//
const COMMIT = /^(?:[\da-f]{40}|[\da-f]{64})$/
/** No branch's name has these. Git reads some of them as an expression, as in "HEAD~1". */
const NO_NAME = /[\s~^:?*[\\]|\.\.|@\{/
const NOT_FOUND_CODES = ['ENOENT', 'ENOTDIR', 'EISDIR']
/** How many references may lead to one another, as HEAD leads to a branch. */
const MOST_HOPS = 5

/**
 * The commit of a branch or HEAD. Null: there is no such branch. Undefined: the files don't tell, and git has to be
 * asked.
 */
export async function tipInFile(
  handle: Pick<CheckoutHandle, 'gitDir' | 'commonDir'>,
  ref: string,
  hops = MOST_HOPS,
): Promise<string | null | undefined> {
  if (!BRANCH_OR_HEAD.test(ref) || NO_NAME.test(ref)) return undefined
  const file = join(ref.startsWith('refs/') ? handle.commonDir : handle.gitDir, ref)
  try {
    const text = (await readFile(file, 'utf8')).trim()
    // Some systems find a file also under a name that differs in its capitals.
    if (!(await realpath(file)).endsWith(normalize(ref))) return undefined
    if (COMMIT.test(text)) return text
    const [, target] = /^ref: (refs\/.+)$/.exec(text) ?? []
    return target && hops ? tipInFile(handle, target, hops - 1) : undefined
  } catch (error) {
    return NOT_FOUND_CODES.includes((error as NodeJS.ErrnoException).code ?? '')
      ? packedTip(handle.commonDir, ref)
      : undefined
  }
}

/**
 * Git gathers branches that haven't moved for long in one file. Newer repositories may keep all in tables that only git
 * reads.
 */
async function packedTip(folder: string, ref: string): Promise<string | null | undefined> {
  if (await exists(join(folder, 'reftable'))) return undefined
  const packed = await readFile(join(folder, 'packed-refs'), 'utf8').catch(error =>
    error.code === 'ENOENT' ? '' : undefined,
  )
  if (packed === undefined) return undefined
  const end = packed.indexOf(` ${ref}\n`)
  return end < 0 ? null : packed.slice(packed.lastIndexOf('\n', end) + 1, end)
}
