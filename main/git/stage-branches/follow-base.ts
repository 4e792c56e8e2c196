import { mergeHere } from '../checkout/merge-here'
import { goTo } from '../checkout/switch-to'
import { branchTips } from '../commands/branch-tips'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { localRef } from '../commands/refs'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import { asItIsNow } from './as-it-is-now'
import { prepareBase } from './prepare-base'
import type { StageTarget } from './records'

/**
 * Brings what has reached the base branch since the stage's branch was made into it: whoever tests the product tests what
 * everybody has. Throws when the two don't go together; the branch is as before then.
 */
export async function followBase(handle: CheckoutHandle, asked: StageTarget, branch: string): Promise<void> {
  const target = await asItIsNow(asked)
  const [tips] = await branchTips(handle, [target.project.facts.branch])
  const { base } = await prepareBase(handle, target, tips)
  await goTo(handle, branch)
  if (await isAncestor(handle, localRef(base), 'HEAD')) return
  const merged = await mergeHere(handle, localRef(base), base, [`Merge ${base} into ${branch}`])
  if (merged.code === 0) return
  const { conflicts } = merged
  throw new GitError(
    conflicts.length
      ? `What has reached ${base} since conflicts with the work on ${branch} in ${someOf(conflicts)}. Merge ${base} into it in ${handle.display}, then retry.`
      : `Couldn’t merge ${base} into ${branch}: ${why(merged)}`,
    conflicts.length > 0,
  )
}
