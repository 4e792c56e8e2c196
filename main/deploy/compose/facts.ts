// What the setup of an environment shows of a repository's compose file.

import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComposeFacts } from '../../../common/deployments'
import { servicePorts, suggestedService } from '../../agents'
import { OS } from '../../core/platform'
import { getShellEnv, which } from '../../core/process'
import { type ComposeModel, resolveCompose } from './model'

export const COMPOSE_FILES = ['compose.yaml', 'compose.yml', 'docker-compose.yml', 'docker-compose.yaml']

const findComposeFile = (dir: string): string | null =>
  COMPOSE_FILES.find(name => existsSync(join(dir, name))) ?? null

/** What each compose file says, by its path. `stamp` tells whether the file has changed since. */
const factsCache = new Map<string, { stamp: string; facts: ComposeFacts }>()

/** `configured` is the file that the setup names, if it does. Null: there is no compose file. */
export async function composeFacts(dir: string, configured: string | null): Promise<ComposeFacts | null> {
  const file = configured ?? findComposeFile(dir)
  if (!file) return null
  const unreadable = (error: string): ComposeFacts => ({ file, services: [], suggested: null, error })
  const path = join(dir, file)
  const stats = await stat(path).catch(() => null)
  if (!stats) return unreadable(`${file} isn’t in the checkout.`)
  const stamp = `${stats.mtimeMs}:${stats.size}`
  const cached = factsCache.get(path)
  if (cached?.stamp === stamp) return cached.facts

  const env = await getShellEnv()
  const docker = await which('docker', env)
  if (!docker) {
    return unreadable(
      `Docker on ${OS.thisDevice} reads the compose file: install it (Integrations → Docker).`,
    )
  }
  const facts = await resolveCompose(docker, dir, file, env).then(
    model => factsOf(file, model),
    (error: Error) => unreadable(error.message),
  )
  // What was wrong may lie elsewhere: Compose itself, or a file that this one includes.
  if (!facts.error) factsCache.set(path, { stamp, facts })
  return facts
}

function factsOf(file: string, model: ComposeModel): ComposeFacts {
  const services = Object.entries(model.services).map(([name, service]) => ({
    name,
    image: service.image ?? null,
    build: Boolean(service.build),
    ports: servicePorts(service),
  }))
  return { file, services, suggested: suggestedService(services)?.name ?? null, error: null }
}
