import { selfAndParents } from './add-ignored'
import { type CheckoutHandle, must } from './git'
import { literalPathsIfFew } from './pathspec'

export interface ChangedFile {
  path: string
  /** A new file that git doesn't track yet. */
  untracked: boolean
}

/** The files that differ from the last commit, in the whole checkout or below these paths. Ignored files don't count. */
export async function changedFiles(
  handle: CheckoutHandle,
  paths: readonly string[] = [],
  options: readonly string[] = [],
): Promise<ChangedFile[]> {
  const pathArgs = literalPathsIfFew(paths)
  const args = [
    'status',
    '--porcelain',
    '-z',
    '--no-renames',
    '--untracked-files=all',
    ...options,
    ...pathArgs,
  ]
  // Without a lock: the user may be at work in the same repository.
  const list = await must(handle, args, { env: { GIT_OPTIONAL_LOCKS: '0' } })
  const entries = list.split('\0').filter(Boolean)
  const files = entries.map(entry => ({ path: entry.slice(3), untracked: entry.startsWith('??') }))

  // Too many paths for the command line: git has listed all files, and they are sorted out here.
  if (pathArgs.length || !paths.length) return files
  const wantedPaths = new Set(paths)
  return files.filter(({ path }) => selfAndParents(path).some(place => wantedPaths.has(place)))
}
