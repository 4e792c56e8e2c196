import { type CheckoutHandle, must } from './git'

/** The files of an unfinished merge that still have conflicts. */
export async function unmergedPaths(handle: CheckoutHandle): Promise<string[]> {
  const paths = await must(handle, ['diff', '--name-only', '-z', '--diff-filter=U'])
  return paths.split('\0').filter(Boolean)
}
