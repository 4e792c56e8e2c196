// Saves changes of the setup that come out of the conversation. Nothing is deployed because of them.

import { fail, ok, type Result } from '../../../core/result'
import { stageRoute } from '../../common/deploying/deployments'
import type { SetupInput } from '../../common/deploying/setup/records'
import { isBusy } from '../../common/record'
import type { Stage08Memory } from '../memory'
import { readFacts } from '../record/facts'
import { saveSetup } from '../setup/store'

export async function patchSetup(record: Stage08Memory, patch: SetupInput): Promise<Result<null>> {
  if (isBusy(record)) return fail('busy', 'Wait for the deployment to finish.')
  const route = stageRoute(record)
  // With a problem, there is a setup that couldn't be opened. Saving tries that again, and says why when it still fails.
  if (!record.setup && !record.setupProblem && route === 'docker') {
    return fail('setup_required', 'Set up the test environment first.')
  }
  const saved = await saveSetup(record.project.id, patch, route)
  if (!saved.ok) return saved
  record.setup = saved.data
  record.setupProblem = null
  await readFacts(record)
  return ok(null)
}

export const saveVariables = (record: Stage08Memory, env: Readonly<Record<string, string>>) =>
  patchSetup(record, { env, envMerge: true })
