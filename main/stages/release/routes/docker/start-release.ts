// The third step of a release: starts the new version beside the live one. A rollback starts the earlier version's container as it was.

import { runSingle } from '../../../../deploy/host/run-single'
import { variablesOf } from '../../../../deploy/host/running-variables'
import { startContainer, startNextToLive } from '../../../../deploy/host/start-container'
import type { StepResult } from '../../../../deploy/steps/records'
import { masker, secretsOf } from '../../../common/deploying/setup/secrets'
import { appliedOf } from '../../setup/fingerprint'
import type { ReleaseContext } from '../records'

export async function startRelease(context: ReleaseContext): Promise<StepResult> {
  const { plan, entry, mode, setup, notes, add } = context
  const isRollback = mode === 'rollback'
  for (const note of notes) add(note)
  const result = await (isRollback ? startEarlier(context) : startContainer(context))
  if (!isRollback && setup) {
    entry.applied = appliedOf(setup, plan.hostPort)
    await context.savePlan()
  }
  const { previous, changes } = plan
  const isLiveServing =
    previous && !changes.some(({ kind, name }) => kind === 'container' && name === previous.container)
  return isLiveServing
    ? { ...result, detail: `${result.detail} · ${previous.version} still serving` }
    : result
}

/**
 * Starts an earlier version again. If its container is gone, a new one is made with the variables of that time. They are on the host, and
 * this computer may never have known them.
 */
async function startEarlier(context: ReleaseContext): Promise<StepResult> {
  const { plan, entry, setup, add } = context
  const env = await variablesOf(context, plan.container)
  const mask = setup ? masker(secretsOf({ ...setup, env })) : (text: string) => text
  // If that version had variables and they are gone from the host as well, a new container must not start without them.
  const keptContainer = { container: plan.container, isNeeded: Boolean(entry.applied?.names.length) }
  return startNextToLive(
    { ...context, add: (text, level) => add(mask(text), level) },
    (step, port) => runSingle(step, port, keptContainer),
    { asItIs: true },
  )
}
