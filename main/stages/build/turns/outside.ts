// Files that an agent has written elsewhere than in the checkout, as far as its program tells of them: what its commands write,
// nobody hears of.

import { realpath, stat } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import type { TurnTracker } from '../../../agents'
import type { Tree } from '../../../git'

/** Systems date a file a little early. */
const EARLY_MS = 1000

/** `since`: when the agent's work has begun. What it was refused to write hasn't changed since. */
export async function writtenOutside(
  { path: checkout }: Pick<Tree, 'path'>,
  { files }: Pick<TurnTracker, 'files'>,
  since: number,
): Promise<string[]> {
  const root = await realpath(checkout).catch(() => checkout)
  const written = await Promise.all(
    [...files].map(async file => {
      // Links lead in and out.
      const place = await realpath(resolve(checkout, file)).catch(() => null)
      const way = place && relative(root, place)
      if (!way || !(isAbsolute(way) || way.split(sep)[0] === '..')) return []
      const changed = await stat(place).catch(() => null)
      return changed && changed.mtimeMs >= since - EARLY_MS ? place : []
    }),
  )
  return [...new Set(written.flat())]
}

export const describeOutside = (files: readonly string[]): string =>
  files.length ? `Written outside the checkout: ${files.join(', ')}` : ''
