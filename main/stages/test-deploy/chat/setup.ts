// Changes of the setup out of the conversation. They are only saved: nothing is deployed because of them.

import { fail, ok, type Result } from '../../../core/result'
import { stageRoute } from '../../common/deploying/deployments'
import type { SetupInput } from '../../common/deploying/setup/records'
import { isBusy } from '../../common/record'
import type { Stage08Memory } from '../memory'
import { readFacts } from '../record/facts'
import { saveSetup } from '../setup/store'

export async function patchSetup(r: Stage08Memory, patch: SetupInput): Promise<Result<null>> {
  if (isBusy(r)) return fail('busy', 'Wait for the deployment to finish.')
  const route = stageRoute(r)
  if (!r.setup && !r.setupProblem && route === 'docker') {
    return fail('setup_required', 'Set up the test environment first.')
  }
  const saved = await saveSetup(r.project.id, patch, route)
  if (!saved.ok) return saved
  r.setup = saved.data
  r.setupProblem = null
  await readFacts(r)
  return ok(null)
}

export const saveVariables = (r: Stage08Memory, env: Readonly<Record<string, string>>) =>
  patchSetup(r, { env, envMerge: true })
