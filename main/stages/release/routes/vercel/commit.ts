// Makes sure that the tested commit is in the checkout, since Vercel gets its files from there. It may have been tested from another
// computer.

import { stageCalled } from '../../../../../common/stage-kinds'
import { messageOf } from '../../../../core/result'
import { StepError, throwIfCanceled } from '../../../../deploy/steps/errors'
import { lockedGit, plumbing } from '../../../../git'
import { fetchNewest } from '../../../common/deploying/commit'
import type { ReleaseContext } from '../records'

/** Fetches the commit if it is missing. Afterwards the plan has its whole id. */
export async function bringCommit(context: ReleaseContext): Promise<void> {
  const { plan, checkout, signal, add, savePlan } = context
  const testStage = stageCalled(context.project.stages, 'deploy_test')
  const { sha } = plan
  // None of these errors is put down to Vercel, so their `toolId` is null.
  if (!sha || !/^[\da-f]{7,40}$/i.test(sha)) {
    const cause = `Deploy to test (${testStage}) again: it records the commit.`
    throw new StepError('Plovin doesn’t know which commit this release ships.', [cause], { toolId: null })
  }

  const findWholeId = () => lockedGit(checkout, handle => plumbing.sha(handle, sha))
  let wholeId = await findWholeId()
  if (!wholeId) {
    add('git fetch --quiet origin', 'cmd')
    await fetchNewest(checkout, signal).catch(error => {
      throwIfCanceled(signal)
      const cause = 'Plovin uploads the commit’s files to Vercel from the project’s checkout.'
      throw new StepError(messageOf(error), [cause], { toolId: null })
    })
    wholeId = await findWholeId()
  }
  if (!wholeId) {
    throw new StepError(
      `Commit ${sha.slice(0, 7)} isn’t in the checkout (${checkout.display}).`,
      [`It was rewritten or force-pushed away: deploy to test (${testStage}) again.`],
      { toolId: null },
    )
  }

  if (wholeId === sha) return
  plan.sha = wholeId
  await savePlan()
}
