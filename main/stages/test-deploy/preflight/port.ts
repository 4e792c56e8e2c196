// Whether the setup's container port is one that the application declares.

import { servicePorts } from '../../../agents'
import type { ComposeModel } from '../../../deploy/compose/model'
import type { StepContext } from '../../../deploy/steps/records'
import { type Checked, row } from './rows'

/** `exposed`: by the Dockerfile. */
export function checkPort(
  { plan }: Pick<StepContext, 'plan'>,
  { model, exposed }: { model: ComposeModel | null; exposed: number | null },
): Checked {
  const { compose, containerPort } = plan
  const service = compose && model?.services[compose.service]
  // With a compose file only its service counts, even if `exposed` has a port. Without a model, or
  // when the model lacks the service, the list is empty, and the check stays silent.
  const ports = compose ? (service ? servicePorts(service) : []) : exposed ? [exposed] : []
  if (!ports.length) return { rows: [] }
  if (ports.includes(containerPort)) return { rows: [row('port', 'ok', String(containerPort))] }
  const who = compose ? `${compose.service} declares` : 'The Dockerfile EXPOSEs'
  // With 8080 declared and 3000 set up, this is a row without a `problem`, so it doesn't keep the
  // version from being deployed.
  const detail = `${who} ${ports.join(', ')}; the setup says ${containerPort}`
  return { rows: [row('port', 'warn', detail)] }
}
