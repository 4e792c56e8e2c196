// Runs all checks before a deployment to the user's own host changes anything: is everything there that its steps will need?

import { servicePorts } from '../../../agents'
import { restartsAhead } from '../../../deploy/host/restarts'
import { throwIfCanceled } from '../../../deploy/steps/errors'
import type { StepContext } from '../../../deploy/steps/records'
import type { Blocked } from '../drive/hooks'
import type { Stage08Memory } from '../memory'
import { PREFLIGHT_KEYS, type PreflightResult, type Stage08Event } from '../records'
import { store } from '../store'
import { namesText } from '../view/words'
import { checkDns } from './dns'
import { checkHost } from './host'
import { checkProxy } from './proxy'
import { type CheckResult, row } from './rows'
import { checkTls } from './tls'
import { checkVariables, type VariablesCheck } from './variables'

/** When the variables can't be checked, the deployment goes on without that. */
const uncheckedVariables = (record: Stage08Memory): VariablesCheck => ({
  rows: [],
  needs: [],
  model: null,
  dockerfilePort: record.facts.exposedPort,
})

/** Answers why the deployment can't succeed, or null. `missingWork` has sentences on approved work that isn't in this version. */
export async function preflight(
  record: Stage08Memory,
  context: StepContext,
  tell: (event: Stage08Event) => void,
  missingWork: readonly string[],
): Promise<Blocked | null> {
  const addressChecks = Promise.all([checkProxy(context), checkDns(context)])
  const tlsCheck = addressChecks.then(([proxy, dns]) => checkTls(context, proxy, dns))
  const hasHttps = async () => (await tlsCheck).https
  const [host, [proxy, dns], tls, variables] = await Promise.all([
    checkHost(context),
    addressChecks,
    tlsCheck,
    checkVariables(record, context, hasHttps).catch(() => uncheckedVariables(record)),
  ])
  // The record's setup is newer than the context's: the check of the variables may have filled in some.
  const shared = await checkSharedServices({ ...context, setup: record.setup })
  throwIfCanceled(context.signal)
  record.composeModel = variables.model

  const work = { rows: missingWork.map(text => row('work', 'warn', text)) }
  const all: CheckResult[] = [work, host, proxy, dns, tls, variables, shared, checkPort(context, variables)]
  const result: PreflightResult = {
    deploymentId: context.deployment.id,
    at: new Date().toISOString(),
    checks: all
      .flatMap(({ rows }) => rows)
      .sort((one, other) => PREFLIGHT_KEYS.indexOf(one.key) - PREFLIGHT_KEYS.indexOf(other.key)),
    needs: variables.needs,
  }
  tell({ type: 'preflight', deploymentId: context.deployment.id, preflight: result })
  store.emit(record)
  const { problem, isDockerDown } = all.find(each => each.problem) ?? {}
  return problem ? { problem, isDockerDown } : null
}

/** Warns when services that the live version uses too, such as the database, restart for the new version. */
async function checkSharedServices(context: StepContext): Promise<CheckResult> {
  const { plan, liveVersion, host } = context
  if (!plan.compose || !liveVersion || !host) return { rows: [] }
  const services = await restartsAhead(context).catch(() => [])
  if (!services.length) return { rows: [] }
  const restart = services.length > 1 ? 'restart' : 'restarts'
  const detail = `${namesText(services)} ${restart} with the changed variables: until the new version answers, visitors of ${liveVersion} may see errors`
  return { rows: [row('variables', 'warn', detail, 'Shared services')] }
}

/** Warns when the compose file or the Dockerfile names another port than the setup. */
function checkPort(
  { plan }: Pick<StepContext, 'plan'>,
  { model, dockerfilePort }: Pick<VariablesCheck, 'model' | 'dockerfilePort'>,
): CheckResult {
  const { compose, containerPort } = plan
  let ports: number[] = []
  if (compose) {
    const service = model?.services[compose.service]
    if (service) ports = servicePorts(service)
  } else if (dockerfilePort) {
    ports = [dockerfilePort]
  }
  if (!ports.length) return { rows: [] }
  if (ports.includes(containerPort)) return { rows: [row('port', 'ok', String(containerPort))] }
  const who = compose ? `${compose.service} declares` : 'The Dockerfile EXPOSEs'
  const detail = `${who} ${ports.join(', ')}; the setup says ${containerPort}`
  return { rows: [row('port', 'warn', detail)] }
}
