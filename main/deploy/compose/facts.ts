// What the setup of an environment shows of a repository's compose file.

import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComposeFacts } from '../../../common/deployments'
import { servicePorts, suggestedService } from '../../agents'
import { OS } from '../../core/platform'
import { getShellEnv, which } from '../../core/process'
import { resolveCompose } from './model'

export const COMPOSE_FILES = ['compose.yaml', 'compose.yml', 'docker-compose.yml', 'docker-compose.yaml']

const findComposeFile = (dir: string): string | null =>
  COMPOSE_FILES.find(name => existsSync(join(dir, name))) ?? null

/** By the file's path. One that hasn't changed isn't read again. */
const factsCache = new Map<string, { stamp: string; facts: ComposeFacts }>()

/** Null: there is no compose file. */
export async function composeFacts(dir: string, configured: string | null): Promise<ComposeFacts | null> {
  const file = configured ?? findComposeFile(dir)
  if (!file) return null
  const without = (error: string): ComposeFacts => ({ file, services: [], suggested: null, error })
  const path = join(dir, file)
  const found = await stat(path).catch(() => null)
  if (!found) return without(`${file} isn’t in the checkout.`)
  const stamp = `${found.mtimeMs}:${found.size}`
  const before = factsCache.get(path)
  if (before?.stamp === stamp) return before.facts
  const env = await getShellEnv()
  const docker = await which('docker', env)
  if (!docker) {
    return without(`Docker on ${OS.thisDevice} reads the compose file: install it (Integrations → Docker).`)
  }
  const facts = await resolveCompose(docker, dir, file, env).then(
    ({ services: all }): ComposeFacts => {
      const services = Object.entries(all).map(([name, service]) => ({
        name,
        image: service.image ?? null,
        build: Boolean(service.build),
        ports: servicePorts(service),
      }))
      return { file, services, suggested: suggestedService(services)?.name ?? null, error: null }
    },
    (error: Error) => without(error.message),
  )
  // What was wrong may lie elsewhere: Compose itself, or a file that this one includes.
  if (!facts.error) factsCache.set(path, { stamp, facts })
  return facts
}
