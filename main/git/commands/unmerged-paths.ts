import { type CheckoutHandle, gitOrThrow } from './git'

/** The files of an unfinished merge that still have conflicts. The index alone knows: no file is looked at. */
export async function unmergedPaths(handle: CheckoutHandle): Promise<string[]> {
  const entries = (
    await gitOrThrow(handle, ['ls-files', '--unmerged', '--full-name', '-z', '--', ':/'])
  ).split('\0')
  return [...new Set(entries.filter(Boolean).map(entry => entry.slice(entry.indexOf('\t') + 1)))]
}
