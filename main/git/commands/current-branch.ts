import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { askGit, type CheckoutHandle } from './git'
import { localRef } from './refs'

/** The branch that the HEAD file names in repositories which keep their references in a table. Git has to be asked there. */
const KEPT_IN_TABLE = '.invalid'

/** The branch that is checked out. Null when HEAD is a commit without a branch. */
export async function currentBranch(handle: CheckoutHandle): Promise<string | null> {
  // Read from git's file: nearly every job asks for it, and starting git takes a hundred times as long.
  const head = await readFile(join(handle.gitDir, 'HEAD'), 'utf8').catch(() => '')
  if (/^[\da-f]{40}/.test(head)) return null
  const branch = branchOfRef(/^ref: (.+)/.exec(head)?.[1])
  if (branch && branch !== KEPT_IN_TABLE) return branch
  return branchOfRef((await askGit(handle, ['symbolic-ref', '--quiet', 'HEAD']))?.trim())
}

/** "refs/heads/main" gives "main". */
const branchOfRef = (ref = '') => (ref.startsWith(localRef('')) ? ref.slice(localRef('').length) : null)
