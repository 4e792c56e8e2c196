// Vercel builds from files, and gets those of the very commit that was tested: perhaps from another computer.

import { stageCalled } from '../../../../../common/stage-kinds'
import { messageOf } from '../../../../core/result'
import { StepError, throwIfCanceled } from '../../../../deploy/steps/errors'
import { lockedGit, plumbing } from '../../../../git'
import { fetchNewest } from '../../../common/deploying/commit'
import type { ReleaseContext } from '../records'

/** From here on, the plan has its whole name. */
export async function bringCommit(context: ReleaseContext): Promise<void> {
  const { plan, checkout, signal, add, savePlan } = context
  const deploying = stageCalled(context.project.stages, 'deploy_test')
  const { sha } = plan
  if (!sha || !/^[\da-f]{7,40}$/i.test(sha)) {
    const cause = `Deploy to test (${deploying}) again: it records the commit.`
    throw new StepError('Plovin doesn’t know which commit this release ships.', [cause], { toolId: null })
  }
  const find = () => lockedGit(checkout, handle => plumbing.sha(handle, sha))
  let found = await find()
  if (!found) {
    add('git fetch --quiet origin', 'cmd')
    await fetchNewest(checkout, signal).catch(error => {
      throwIfCanceled(signal)
      const cause = 'Plovin uploads the commit’s files to Vercel from the project’s checkout.'
      throw new StepError(messageOf(error), [cause], { toolId: null })
    })
    found = await find()
  }
  if (!found) {
    throw new StepError(
      `Commit ${sha.slice(0, 7)} isn’t in the checkout (${checkout.display}).`,
      [`It was rewritten or force-pushed away: deploy to test (${deploying}) again.`],
      { toolId: null },
    )
  }
  if (found === sha) return
  plan.sha = found
  await savePlan()
}
