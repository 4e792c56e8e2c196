import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { askGit, type CheckoutHandle } from './git'
import { localRef } from './refs'

/** What stands in HEAD where references are kept in a table instead of files. */
const KEPT_IN_TABLE = '.invalid'

/** Null with a detached head. */
export async function currentBranch(handle: CheckoutHandle): Promise<string | null> {
  // Asked before nearly everything, and reading a line takes a hundredth of the time that git needs to start.
  const head = await readFile(join(handle.gitDir, 'HEAD'), 'utf8').catch(() => '')
  if (/^[\da-f]{40}/.test(head)) return null
  const branch = branchOfRef(/^ref: (.+)/.exec(head)?.[1])
  if (branch && branch !== KEPT_IN_TABLE) return branch
  return branchOfRef((await askGit(handle, ['symbolic-ref', '--quiet', 'HEAD']))?.trim())
}

const branchOfRef = (ref = '') => (ref.startsWith(localRef('')) ? ref.slice(localRef('').length) : null)
