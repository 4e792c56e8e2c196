// Turns a repository's compose model into what runs on a host. The service that the address leads to becomes a project
// of its own, so that its next version can start beside it. The others, databases above all, stay from version to version.

import { OS } from '../../core/platform'
import { isKeptForProjects } from './bounds'
import type { HostCompose, HostTarget } from './host-records'
import { ComposeError, type ComposeModel, type FileDefinition, type VolumeDefinition } from './model'
import { volumeOnHost } from './mounts'
import { localPath, pathInside } from './repository-files'
import { NETWORK, routedService, stackService } from './rewrite-service'
import { isInRepository, type Rewriting, upload } from './rewriting'

export function forHost(model: ComposeModel, repo: string, target: HostTarget): HostCompose {
  const { service: routed } = target
  const { [routed]: web, ...others } = model.services
  if (!web) {
    throw new ComposeError(`There’s no “${routed}” service in the compose file.`, [
      'Pick the service the test address routes to again (environment setup).',
    ])
  }
  const rewriting: Rewriting = {
    model,
    repo,
    target,
    // Filled below: the files to send, and which of them each of the other services reads.
    uploads: new Map(),
    reads: new Map(),
    notes: [],
    usedVolumes: { web: new Set(), stack: new Set() },
  }

  const stackServices = Object.fromEntries(
    Object.entries(others).map(([name, service]) => [name, stackService(rewriting, name, service)]),
  )
  const webService = routedService(rewriting, web)

  const { uploads, reads, notes, usedVolumes } = rewriting
  const networks = { [NETWORK]: { name: target.network, external: true } } as const
  const files = {
    secrets: fileDefs(rewriting, 'secret'),
    configs: fileDefs(rewriting, 'config'),
  }
  const stackVolumes = byKey(usedVolumes.stack, key => volumeOnHost(rewriting, key))
  // They are made before the service starts, which only has to know their names.
  const webVolumes = byKey(usedVolumes.web, key => ({
    external: true,
    name: volumeOnHost(rewriting, key).name,
  }))
  const waits = Object.entries(web.depends_on ?? {})
    .filter(([service]) => service in others)
    .map(([service, { condition = 'service_started' }]) => ({ service, condition }))

  return {
    stack: Object.keys(others).length
      ? { services: stackServices, networks, volumes: stackVolumes, ...files }
      : null,
    web: { services: { [routed]: webService }, networks, volumes: webVolumes, ...files },
    uploads,
    volumes: [...usedVolumes.web]
      .map(key => volumeOnHost(rewriting, key))
      .filter(({ external }) => !external),
    waits,
    reads,
    notes,
  }
}

/** Undefined: no volume is used, and the document needs no such part. */
const byKey = (
  keys: Set<string>,
  define: (key: string) => VolumeDefinition,
): Record<string, VolumeDefinition> | undefined =>
  keys.size ? Object.fromEntries([...keys].map(key => [key, define(key)])) : undefined

/** The compose file's secrets or configs. Those that are read from files of the repository are sent along. */
function fileDefs(
  rewriting: Rewriting,
  kind: 'secret' | 'config',
): Record<string, FileDefinition> | undefined {
  const { model, repo, target } = rewriting
  const definitions = Object.entries((kind === 'secret' ? model.secrets : model.configs) ?? {})
  const onHost = definitions.map(([key, definition]) => {
    const { file } = definition
    if (!file) return [key, definition]
    const path = pathInside(repo, file)
    if (path !== null && isInRepository(rewriting, path)) {
      return [key, { ...definition, file: upload(rewriting, target.paths.shared, path) }]
    }
    const isOnHost = path === null && !localPath(file) && !isKeptForProjects(file)
    if (isOnHost) return [key, definition]
    throw new ComposeError(`The ${kind} “${key}” reads ${unreadable(file, path)}.`, [
      'Commit it, or give it `environment:` and set that variable in the environment setup.',
    ])
  })
  return onHost.length ? Object.fromEntries(onHost) : undefined
}

/** Names a file that the host can't have, and says why. `path` is the one in the repository, or null. */
function unreadable(file: string, path: string | null): string {
  if (path !== null) return `${path}, which isn’t in the repository`
  if (localPath(file)) return `${file}, a file on ${OS.thisDevice}`
  return `${file}, where other projects’ files are`
}
