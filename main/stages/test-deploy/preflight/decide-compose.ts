// Decides whether the product runs as one container or with a compose file, when the setup doesn't say so. That happens when the
// environment was set up without a checkout to look into. A product started alone would lack its database.

import { composeServices, suggestedService } from '../../../agents'
import { Failed } from '../../../core/result'
import { COMPOSE_FILES } from '../../../deploy/compose/facts'
import type { Deployment } from '../../../deploy/records'
import type { Checkout } from '../../../git'
import { succeededDeployments } from '../../common/deploying/deployments'
import type { Stage08Memory } from '../memory'
import { whatWasDeployed } from '../record/deployed'
import { saveSetup } from '../setup/store'
import { readingCommit } from './commit'

/** The port that the setup's dialog suggests while nothing is known of the product. */
const USUAL_PORT = 3000

/** The compose file, and the service in it that answers at the address. */
interface ComposeChoice {
  file: string
  service: string
  /** The port on which the service listens inside its container. Null or undefined: it isn't known. */
  port: number | null | undefined
}

export async function decideCompose(
  record: Stage08Memory,
  checkout: Checkout,
  commit: string,
): Promise<void> {
  const { project, setup } = record
  if (!setup || setup.compose !== undefined) return

  const [last] = succeededDeployments(record)
  const choice = last
    ? await composeDeployedBefore(project.id, last)
    : await composeInCommit(checkout, commit)
  if (!choice) return

  const { file: composeFile, service: composeService, port } = choice
  const hasChosenPort = setup.containerPort !== USUAL_PORT || Boolean(setup.ports?.length)
  const input = { composeFile, composeService, ...(port && !hasChosenPort && { containerPort: port }) }
  const saved = await saveSetup(project.id, input, 'docker')
  if (!saved.ok) throw new Failed(saved.error)
  record.setup = saved.data
}

/** How the last version that passed was run. Another computer may have deployed it, with a setup that knew. */
async function composeDeployedBefore(
  projectId: string,
  deployment: Deployment,
): Promise<ComposeChoice | null> {
  const { plan, indexEntry } = await whatWasDeployed(projectId, deployment)
  const compose = plan?.compose ?? indexEntry.compose
  return compose ? { ...compose, port: plan?.containerPort } : null
}

/** By the commit's own compose file, if it has one that builds the product. */
async function composeInCommit(checkout: Checkout, commit: string): Promise<ComposeChoice | null> {
  const found = await readingCommit(checkout, commit, async read => {
    for (const file of COMPOSE_FILES) {
      const text = await read(file)
      if (text !== null) return { file, services: composeServices(text) }
    }
    return null
  })
  // A compose file that builds nothing only has services for development, such as a database.
  if (!found?.services.some(({ build }) => build)) return null
  const service = suggestedService(found.services)
  return service && { file: found.file, service: service.name, port: service.ports[0] }
}
