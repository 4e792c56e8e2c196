// Whether the product runs as one container or as several, where nobody has said so: when the environment was set up, this
// computer may have had no checkout to look into. Started alone, a product would miss its database.

import { composeServices, suggestedService } from '../../../agents'
import { Failed } from '../../../core/result'
import { COMPOSE_FILES } from '../../../deploy/compose/facts'
import type { Deployment } from '../../../deploy/records'
import type { Checkout } from '../../../git'
import { passed } from '../../common/deploying/deployments'
import type { Stage08Memory } from '../memory'
import { whatWasDeployed } from '../record/deployed'
import { saveSetup } from '../setup/store'
import { readingCommit } from './commit'

/** What the setup's dialog shows while nothing is known of the product. */
const USUAL_PORT = 3000

interface Runs {
  file: string
  service: string
  port: number | null | undefined
}

export async function decideCompose(
  record: Stage08Memory,
  checkout: Checkout,
  commit: string,
): Promise<void> {
  const { project, setup } = record
  if (!setup || setup.compose !== undefined) return
  const [last] = passed(record)
  const runs = last ? await asItHasPassed(project.id, last) : await asWritten(checkout, commit)
  if (!runs) return
  const { file: composeFile, service: composeService, port } = runs
  const isTyped = setup.containerPort !== USUAL_PORT || setup.ports?.length
  const input = { composeFile, composeService, ...(port && !isTyped && { containerPort: port }) }
  const saved = await saveSetup(project.id, input, 'docker')
  if (!saved.ok) throw new Failed(saved.error)
  record.setup = saved.data
}

/** Perhaps from somebody else's computer. */
async function asItHasPassed(projectId: string, deployment: Deployment): Promise<Runs | null> {
  const { plan, known } = await whatWasDeployed(projectId, deployment)
  const compose = plan?.compose ?? known.compose
  return compose ? { ...compose, port: plan?.containerPort } : null
}

async function asWritten(checkout: Checkout, commit: string): Promise<Runs | null> {
  const found = await readingCommit(checkout, commit, async read => {
    for (const file of COMPOSE_FILES) {
      const text = await read(file)
      if (text !== null) return { file, services: composeServices(text) }
    }
    return null
  })
  // One that builds nothing isn't how the product is run.
  const service = found?.services.some(({ build }) => build) ? suggestedService(found.services) : null
  return found && service && { file: found.file, service: service.name, port: service.ports[0] }
}
