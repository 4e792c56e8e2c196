// The third step: starts the new version beside the one that is live. A way back starts the earlier one's container as it is.

import { runSingle } from '../../../../deploy/host/run-single'
import { variablesOf } from '../../../../deploy/host/running-variables'
import { startContainer, startNextToLive } from '../../../../deploy/host/start-container'
import type { StepResult } from '../../../../deploy/steps/records'
import { masker, secretsOf } from '../../../common/deploying/setup/secrets'
import { appliedBy } from '../../setup/fingerprint'
import type { ReleaseContext } from '../records'

export async function startRelease(context: ReleaseContext): Promise<StepResult> {
  const { plan, entry, mode, setup, notes, add } = context
  const isBack = mode === 'rollback'
  for (const note of notes) add(note)
  const result = await (isBack ? startEarlier(context) : startContainer(context))
  if (!isBack && setup) {
    entry.applied = appliedBy(setup, plan.hostPort)
    await context.savePlan()
  }
  const { previous, changes } = plan
  const isServing =
    previous && !changes.some(({ kind, name }) => kind === 'container' && name === previous.container)
  return isServing ? { ...result, detail: `${result.detail} · ${previous.version} still serving` } : result
}

/** If it is gone, with the variables that it had, which this computer may never have known. */
async function startEarlier(context: ReleaseContext): Promise<StepResult> {
  const { plan, entry, setup, add } = context
  const env = await variablesOf(context, plan.container)
  const mask = setup ? masker(secretsOf({ ...setup, env })) : (text: string) => text
  const kept = { container: plan.container, isNeeded: Boolean(entry.applied?.names.length) }
  return startNextToLive(
    { ...context, add: (text, level) => add(mask(text), level) },
    (step, port) => runSingle(step, port, kept),
    { asItIs: true },
  )
}
