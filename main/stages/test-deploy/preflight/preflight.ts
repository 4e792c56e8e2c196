// Before a deployment to the user's own host touches anything: whether all is there that its steps will need.

import { throwIfCanceled } from '../../../deploy/steps/errors'
import type { StepContext } from '../../../deploy/steps/records'
import type { Blocked } from '../drive/later'
import type { Stage08Memory } from '../memory'
import { PREFLIGHT_KEYS, type PreflightResult, type Stage08Event } from '../records'
import { store } from '../store'
import { checkDns } from './dns'
import { checkHost } from './host'
import { checkPort } from './port'
import { checkProxy } from './proxy'
import { checkShared } from './shared'
import { checkTls } from './tls'
import { type CheckedVariables, checkVariables } from './variables'

/** What can't be told isn't said, and keeps nobody from deploying. */
const UNKNOWN: CheckedVariables = { rows: [], needs: [], model: null, exposed: null }

/** Answers why the deployment can't succeed. */
export async function preflight(
  r: Stage08Memory,
  context: StepContext,
  tell: (event: Stage08Event) => void,
): Promise<Blocked | null> {
  const published = Promise.all([checkProxy(context), checkDns(context)])
  const served = published.then(([proxy, dns]) => checkTls(context, proxy, dns))
  const [host, [proxy, dns], tls, variables] = await Promise.all([
    checkHost(context),
    published,
    served,
    checkVariables(r, context, async () => (await served).https).catch(() => ({
      ...UNKNOWN,
      exposed: r.facts.exposedPort,
    })),
  ])
  // Some may have been filled in.
  const shared = await checkShared({ ...context, setup: r.setup })
  throwIfCanceled(context.signal)
  r.composeModel = variables.model
  const all = [host, proxy, dns, tls, variables, shared, checkPort(context, variables)]
  const result: PreflightResult = {
    deploymentId: context.deployment.id,
    at: new Date().toISOString(),
    checks: all
      .flatMap(({ rows }) => rows)
      .sort((one, other) => PREFLIGHT_KEYS.indexOf(one.key) - PREFLIGHT_KEYS.indexOf(other.key)),
    needs: variables.needs,
  }
  tell({ type: 'preflight', deploymentId: context.deployment.id, preflight: result })
  store.emit(r)
  const { problem, isDockerDown } = all.find(each => each.problem) ?? {}
  return problem ? { problem, isDockerDown } : null
}
