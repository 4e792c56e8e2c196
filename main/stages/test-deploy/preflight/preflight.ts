// Before a deployment to the user's own host touches anything: whether all is there that its steps will need.

import { servicePorts } from '../../../agents'
import type { ComposeModel } from '../../../deploy/compose/model'
import { restartsAhead } from '../../../deploy/host/restarts'
import { throwIfCanceled } from '../../../deploy/steps/errors'
import type { StepContext } from '../../../deploy/steps/records'
import type { Blocked } from '../drive/later'
import type { Stage08Memory } from '../memory'
import { PREFLIGHT_KEYS, type PreflightResult, type Stage08Event } from '../records'
import { store } from '../store'
import { namesText } from '../view/words'
import { checkDns } from './dns'
import { checkHost } from './host'
import { checkProxy } from './proxy'
import { type Checked, row } from './rows'
import { checkTls } from './tls'
import { type CheckedVariables, checkVariables } from './variables'

/** What can't be told isn't said, and keeps nobody from deploying. */
const UNKNOWN: CheckedVariables = { rows: [], needs: [], model: null, exposed: null }

/** Answers why the deployment can't succeed. */
export async function preflight(
  record: Stage08Memory,
  context: StepContext,
  tell: (event: Stage08Event) => void,
  missing: readonly string[],
): Promise<Blocked | null> {
  const published = Promise.all([checkProxy(context), checkDns(context)])
  const served = published.then(([proxy, dns]) => checkTls(context, proxy, dns))
  const [host, [proxy, dns], tls, variables] = await Promise.all([
    checkHost(context),
    published,
    served,
    checkVariables(record, context, async () => (await served).https).catch(() => ({
      ...UNKNOWN,
      exposed: record.facts.exposedPort,
    })),
  ])
  // Some may have been filled in.
  const shared = await checkShared({ ...context, setup: record.setup })
  throwIfCanceled(context.signal)
  record.composeModel = variables.model
  const work = { rows: missing.map(text => row('work', 'warn', text)) }
  const all: Checked[] = [work, host, proxy, dns, tls, variables, shared, checkPort(context, variables)]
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

/** Whether the deployment disturbs the version that is live: both use the same database. */
async function checkShared(context: StepContext): Promise<Checked> {
  const { plan, liveVersion, host } = context
  if (!plan.compose || !liveVersion || !host) return { rows: [] }
  const services = await restartsAhead(context).catch(() => [])
  if (!services.length) return { rows: [] }
  const restart = services.length > 1 ? 'restart' : 'restarts'
  const detail = `${namesText(services)} ${restart} with the changed variables: until the new version answers, visitors of ${liveVersion} may see errors`
  return { rows: [row('variables', 'warn', detail, 'Shared services')] }
}

/** `exposed`: by the Dockerfile. */
function checkPort(
  { plan }: Pick<StepContext, 'plan'>,
  { model, exposed }: { model: ComposeModel | null; exposed: number | null },
): Checked {
  const { compose, containerPort } = plan
  const service = compose && model?.services[compose.service]
  const ports = compose ? (service ? servicePorts(service) : []) : exposed ? [exposed] : []
  if (!ports.length) return { rows: [] }
  if (ports.includes(containerPort)) return { rows: [row('port', 'ok', String(containerPort))] }
  const who = compose ? `${compose.service} declares` : 'The Dockerfile EXPOSEs'
  const detail = `${who} ${ports.join(', ')}; the setup says ${containerPort}`
  return { rows: [row('port', 'warn', detail)] }
}
