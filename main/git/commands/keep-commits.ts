import { type CheckoutHandle, must } from './git'
import { sha } from './sha'

/**
 * Makes a branch for commits that no branch or tag would hold anymore, so that they can be found again. Gives its name, or
 * null when another branch or tag has them. `losing` is a branch that is about to be moved or deleted: it doesn't count.
 */
export async function keepCommits(
  handle: CheckoutHandle,
  revision: string,
  losing?: string,
): Promise<string | null> {
  const exclusion = losing ? [`--exclude=${losing}`] : []
  const elsewhere = ['--not', ...exclusion, '--branches', '--remotes', '--tags']
  const lost = await must(handle, ['rev-list', '--max-count=1', revision, ...elsewhere])
  const tip = lost.trim() ? await sha(handle, revision) : null
  if (!tip) return null
  const branch = keptBranch(tip)
  await must(handle, ['branch', '--force', branch, tip])
  return branch
}

export const keptBranch = (commit: string): string => `plovin-kept-${commit.slice(0, 10)}`
