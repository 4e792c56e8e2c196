import { type CheckoutHandle, git } from './git'

interface TriedMerge {
  /** Git's name for the merged state of all files. Files with conflicts have markers in it. */
  tree: string
  conflicts: string[]
}

/** What a merge would bring, without touching the checkout. Null when this git can't try merges. */
export async function tryMerge(
  handle: CheckoutHandle,
  ours: string,
  theirs: string,
): Promise<TriedMerge | null> {
  const args = ['merge-tree', '--write-tree', '--name-only', '--no-messages', '-z', ours, theirs]
  const { code, stdout } = await git(handle, args)
  const [tree = '', ...conflicts] = stdout.split('\0').filter(Boolean)
  // 1 stands for conflicts; everything above for a git that can't do this.
  return code === 0 || code === 1 ? { tree, conflicts: code ? conflicts : [] } : null
}
