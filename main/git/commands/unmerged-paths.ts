import { type CheckoutHandle, must } from './git'

/** The files of an unfinished merge that git's index has as conflicts. Whether markers are left in them isn't looked at. */
export async function unmergedPaths(handle: CheckoutHandle): Promise<string[]> {
  const list = await must(handle, ['ls-files', '--unmerged', '--full-name', '-z', '--', ':/'])
  const entries = list.split('\0').filter(Boolean)
  // A file has an entry for each side that has it.
  return [...new Set(entries.map(entry => entry.slice(entry.indexOf('\t') + 1)))]
}
