import { lockedGit } from '../checkout/queue'
import { secretToHoldBack } from '../commands/held-back'
import { localRef } from '../commands/refs'
import { branchOf } from './names'
import type { StageTarget } from './records'

/** Whether unpushed commits of the stage's branch have the value of a secret. */
export const hasUnpushedSecret = (target: StageTarget): Promise<boolean> =>
  lockedGit(
    target.checkout,
    async handle => (await secretToHoldBack(handle, localRef(await branchOf(handle, target)))) !== null,
    // While the stage has the checkout's folder to itself, git jobs of others run elsewhere.
    { by: target },
  )
