import { approvedTip } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { tipsOf } from '../commands/branch-tips'
import { approved } from './approved'
import { landed } from './landed'
import { branchOf } from './names'
import type { StageTarget } from './records'

/** The commit that has the stage's work: the last one of its branch, or of the base branch once it is merged. */
export const stageTip = (target: StageTarget): Promise<string> =>
  lockedGit(
    target.checkout,
    async handle => {
      const base = await resolveBase(handle, target.project.facts.branch)
      const stageTips = await tipsOf(handle, await branchOf(handle, target))
      const approvedBase = await approvedTip(handle, base)
      const tip = stageTips.local ?? stageTips.remote
      if (tip) {
        const isMerged =
          approvedBase && approved(target.stage) && (await landed(handle, target, tip, approvedBase)) !== null
        if (!isMerged) return tip
      }
      return approvedBase ?? 'HEAD'
    },
    { by: target },
  )
