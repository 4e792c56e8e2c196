// The third step: starts the new version beside the one that is live. A way back starts the earlier one's container as it is.

import { runSingle } from '../../../../deploy/host/run-single'
import { startBeside, startContainer } from '../../../../deploy/host/start-container'
import type { StepResult } from '../../../../deploy/steps/records'
import { appliedBy } from '../../setup/fingerprint'
import type { ReleaseContext } from '../records'
import { asReleased, hidden } from './way-back'

export async function startRelease(given: ReleaseContext): Promise<StepResult> {
  const { plan, entry, mode, setup } = given
  const isBack = mode === 'rollback'
  const result = await (isBack ? startEarlier(given) : startContainer(given))
  if (!isBack && setup) {
    entry.applied = appliedBy(setup, plan.hostPort)
    await given.savePlan()
  }
  const { previous, changes } = plan
  const isServing =
    previous && !changes.some(({ kind, name }) => kind === 'container' && name === previous.container)
  return isServing ? { ...result, detail: `${result.detail} · ${previous.version} still serving` } : result
}

async function startEarlier(given: ReleaseContext): Promise<StepResult> {
  const context = await hidden(asReleased(given))
  const { plan, entry } = context
  const kept = { container: plan.container, isNeeded: Boolean(entry.applied?.names.length) }
  return startBeside(context, (step, port) => runSingle(step, port, kept), { asItIs: true })
}
