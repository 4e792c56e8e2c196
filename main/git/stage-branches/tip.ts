import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { tipsOf } from '../commands/branch-tips'
import { isApproved } from './approved'
import { landingOf } from './landed'
import { branchOf } from './names'
import type { StageTarget } from './records'

/** The commit that has the stage's work: its branch's last one, else the base branch's. */
export const stageTip = (target: StageTarget): Promise<string> =>
  lockedGit(
    target.checkout,
    async handle => {
      const base = await resolveBase(handle, target.project.facts.branch)
      const own = await tipsOf(handle, await branchOf(handle, target))
      const whole = await tipsOf(handle, base)
      const tip = own.local ?? own.remote
      const isMerged = tip && isApproved(target.stage) && (await landingOf(handle, target, tip, base))
      return (isMerged ? null : tip) ?? whole.local ?? whole.remote ?? 'HEAD'
    },
    { by: target },
  )
