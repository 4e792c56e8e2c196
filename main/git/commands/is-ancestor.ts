import { askGit, type CheckoutHandle } from './git'
import { tipInFile } from './tip-in-file'

/** Whether `descendant` has all commits of `ancestor`. False when one of them doesn't exist. */
export async function isAncestor(
  handle: CheckoutHandle,
  ancestor: string,
  descendant: string,
): Promise<boolean> {
  // Undefined: the commit can't be read from git's files. Git then finds it itself, by the name.
  const [from = ancestor, to = descendant] = await Promise.all([
    tipInFile(handle, ancestor),
    tipInFile(handle, descendant),
  ])
  if (!from || !to) return false
  if (from === to) return true
  const args = ['merge-base', '--is-ancestor', from, to]
  return (await askGit(handle, args, /not a valid (?:object|commit) name/i)) !== null
}
