import { type CheckoutHandle, git } from './git'

/** The files of an unfinished merge that still have conflicts. */
export async function unmergedPaths(handle: CheckoutHandle): Promise<string[]> {
  const { stdout } = await git(handle, ['diff', '--name-only', '-z', '--diff-filter=U'])
  return stdout.split('\0').filter(Boolean)
}
