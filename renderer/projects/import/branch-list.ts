/** The order in which branches are listed, and the place where their list opens. */
import type { GitHubRepository } from '../../../main/git/github/repositories'

/** Puts the repository's default branch first. */
export function orderBranches(branches: readonly string[], repository: GitHubRepository | null) {
  const defaultBranch = repository?.defaultBranch
  if (!defaultBranch || !branches.includes(defaultBranch)) return [...branches]
  return [defaultBranch, ...branches.filter(branch => branch !== defaultBranch)]
}

/** All in pixels. The list keeps this distance from its field. */
const FIELD_GAP = 4
/** The list keeps this distance from the window's edge. */
const EDGE = 12
const MAX_HEIGHT = 240
/** With so much room below the field, the list opens there, even if there is more above. */
const ENOUGH_ROOM = 160

/** The list's position, as a style: below its field, or above it when there is little room below. */
export function placeList(
  { top, bottom, left, width }: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>,
  windowHeight: number,
) {
  const below = windowHeight - bottom - EDGE
  const above = top - EDGE
  const opensUpward = below < ENOUGH_ROOM && above > below
  return {
    left,
    width,
    ...(opensUpward ? { bottom: windowHeight - top + FIELD_GAP } : { top: bottom + FIELD_GAP }),
    maxHeight: Math.min(MAX_HEIGHT, (opensUpward ? above : below) - FIELD_GAP),
  }
}
