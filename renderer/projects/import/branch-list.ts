/** Which branches are offered, and where their list opens. */
import type { GitHubRepository } from '../../../main/git/github/repositories'

/** The default branch first. */
export function orderBranches(branches: readonly string[], repository: GitHubRepository | null) {
  const first = repository?.defaultBranch
  return first && branches.includes(first)
    ? [first, ...branches.filter(branch => branch !== first)]
    : [...branches]
}

const GAP = 4
const EDGE = 12
const MAX_HEIGHT = 240
const ROOM_BELOW = 160

/** Under the field, or over it where there is more room. */
export function placeList(
  { top, bottom, left, width }: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>,
  windowHeight: number,
) {
  const below = windowHeight - bottom - EDGE
  const above = top - EDGE
  const upward = below < ROOM_BELOW && above > below
  return {
    left,
    width,
    ...(upward ? { bottom: windowHeight - top + GAP } : { top: bottom + GAP }),
    maxHeight: Math.min(MAX_HEIGHT, (upward ? above : below) - GAP),
  }
}
