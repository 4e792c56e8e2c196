// Whether the product runs as one container or as several, where nobody has said so: when the environment was set up, this
// computer may have had no checkout to look into. Started alone, a product would miss its database.

import { composeServices, suggestedService } from '../../../agents'
import { Failed } from '../../../core/result'
import { COMPOSE_FILES } from '../../../deploy/compose/facts'
import type { Checkout } from '../../../git'
import type { Stage08Memory } from '../memory'
import { saveSetup } from '../setup/store'
import { readingCommit } from './commit'

/** Of the setup's dialog, while nothing is known of the product. */
const USUAL_PORT = 3000

export async function decideCompose(r: Stage08Memory, checkout: Checkout, commit: string): Promise<void> {
  const { project, setup, deployments } = r
  // What has passed runs as it should.
  const hasPassed = deployments.some(({ result }) => result === 'succeeded' || result === 'rolled_back')
  if (!setup || setup.compose !== undefined || hasPassed) return
  const found = await readingCommit(checkout, commit, async read => {
    for (const file of COMPOSE_FILES) {
      const text = await read(file)
      if (text !== null) return { file, services: composeServices(text) }
    }
    return null
  })
  // One that builds nothing isn't how the product is run.
  const service = found?.services.some(({ build }) => build) ? suggestedService(found.services) : null
  if (!found || !service) return
  const isTyped = setup.containerPort !== USUAL_PORT || setup.ports?.length
  const [port] = service.ports
  const input = { composeFile: found.file, composeService: service.name }
  const saved = await saveSetup(
    project.id,
    { ...input, ...(port && !isTyped && { containerPort: port }) },
    'docker',
  )
  if (!saved.ok) throw new Failed(saved.error)
  r.setup = saved.data
}
