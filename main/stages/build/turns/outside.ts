// Finds the files that an agent has written outside the checkout. Only those are known that its own tools have written, and not
// what its commands did.

import { realpath, stat } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import type { TurnTracker } from '../../../agents'
import type { Tree } from '../../../git'

/** File systems may date a file a little earlier than it was written. */
const EARLY_MS = 1000

/** `since` is when the agent's work began. A file that wasn't changed after that is one that the agent was refused to write. */
export async function writtenOutside(
  { path: checkout }: Pick<Tree, 'path'>,
  { files }: Pick<TurnTracker, 'files'>,
  since: number,
): Promise<string[]> {
  const root = await realpath(checkout).catch(() => checkout)
  const paths = await Promise.all(
    [...files].map(async file => {
      // A link in the checkout may lead out of it, and one outside may lead into it.
      const path = await realpath(resolve(checkout, file)).catch(() => null)
      const pathFromRoot = path && relative(root, path)
      if (!pathFromRoot) return []
      const isOutside = isAbsolute(pathFromRoot) || pathFromRoot.split(sep)[0] === '..'
      if (!isOutside) return []
      const stats = await stat(path).catch(() => null)
      return stats && stats.mtimeMs >= since - EARLY_MS ? path : []
    }),
  )
  return [...new Set(paths.flat())]
}

/** Empty when there are no such files. */
export const describeOutside = (files: readonly string[]): string =>
  files.length ? `Written outside the checkout: ${files.join(', ')}` : ''
