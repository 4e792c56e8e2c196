import { type CheckoutHandle, git } from './git'

interface TriedMerge {
  /** The merged files, with their conflict markers. */
  tree: string
  conflicts: string[]
}

/** What a merge would bring, without touching the checkout. Null when git can't tell. */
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
