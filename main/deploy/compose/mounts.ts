// What a service of a compose file mounts on a host, and the volumes that this takes.

import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { OS } from '../../core/platform'
import { folderAt, isStoredAt, volumeKey } from '../host/stored-paths'
import { isKeptForProjects } from './bounds'
import { labelsOf } from './labels'
import { ComposeError, type ComposeMount, type ServiceDefinition, type VolumeDefinition } from './model'
import { localPath, pathInside } from './repository-files'
import { isInRepository, type Rewriting, uploadFor } from './rewriting'

/** Undefined: the service mounts nothing. */
export function mountsOf(
  rewriting: Rewriting,
  name: string,
  service: ServiceDefinition,
): ServiceDefinition['volumes'] {
  // The routed service is the one that the product's address leads to.
  const isRouted = name === rewriting.target.service
  const mountsOfFile = (service.volumes ?? []).flatMap(mount => mountOnHost(rewriting, name, service, mount))
  const mountsOfImage = isRouted ? declaredMounts(rewriting, service) : []
  const mounts = [...mountsOfFile, ...mountsOfImage]
  return mounts.length ? mounts : undefined
}

/** What a mount of the compose file becomes; empty when the service does without it. */
function mountOnHost(
  rewriting: Rewriting,
  name: string,
  service: ServiceDefinition,
  mount: string | ComposeMount,
): (string | ComposeMount)[] {
  if (typeof mount === 'string') return [mount]
  const { notes, target, usedVolumes } = rewriting
  const { type, source, target: path = '' } = mount
  const isRouted = name === target.service

  // A folder as node_modules: kept from an earlier version, it would hide the one in the new image.
  if (type === 'volume' && service.build && !isStoredAt(path)) {
    notes.push(`${name}: ${path} isn’t mounted (the image has it).`)
    return []
  }
  if (!source) return [type === 'volume' && isRouted ? lastingVolume(rewriting, path) : mount]
  // "stack" has the volumes of all services beside the routed one.
  if (type === 'volume') usedVolumes[isRouted ? 'web' : 'stack'].add(source)
  if (type !== 'bind') return [mount]

  const hostSource = bindSource(rewriting, name, service, mount)
  return hostSource === null ? [] : [{ ...mount, source: hostSource }]
}

/** Volumes for the folders that the image declares, unless the compose file mounts something there itself. */
function declaredMounts(rewriting: Rewriting, service: ServiceDefinition): ComposeMount[] {
  const mounted = (service.volumes ?? []).map(mount =>
    typeof mount === 'string' ? mount : (mount.target ?? ''),
  )
  // "/cache:size=64m"
  const inMemory = [service.tmpfs ?? []].flat().map(entry => String(entry).replace(/:.*/, ''))
  const takenPaths = [...mounted, ...inMemory].map(folderAt)
  return rewriting.target.declared
    .filter(path => !takenPaths.includes(path))
    .map(path => lastingVolume(rewriting, path))
}

/** A volume with a name, so that the next version finds it: without one, Docker would give each version an empty volume. */
function lastingVolume({ target, usedVolumes }: Rewriting, path: string): ComposeMount {
  const source = volumeKey(target.project, path)
  usedVolumes.web.add(source)
  return { type: 'volume', source, target: path }
}

/** Where a file or folder lies on the host that the compose file mounts from this computer. Null: the service does without. */
function bindSource(
  rewriting: Rewriting,
  name: string,
  { build }: ServiceDefinition,
  { source = '', target }: ComposeMount,
): string | null {
  const { repo, notes } = rewriting
  const path = pathInside(repo, source)
  if (path === null) {
    if (isKeptForProjects(source)) {
      notes.push(`${name}: ${source} isn’t mounted, since other projects’ files are there.`)
      return null
    }
    if (!localPath(source)) return source
    notes.push(`${name}: ${source} is a path on ${OS.thisDevice}; not mounted on the test host.`)
    return null
  }

  const isThere = isInRepository(rewriting, path)
  if (!isThere || isPlaceholder(join(repo, path))) {
    const state = isThere ? 'is empty' : 'isn’t'
    notes.push(
      `${name}: ${path} ${state} in the repository; ${target} gets a folder kept on the host across deployments.`,
    )
    return `${rewriting.target.paths.shared}/data/${path}`
  }
  if (build) {
    notes.push(`${name}: ${path || '.'} → ${target} isn’t mounted (the image has the code).`)
    return null
  }
  return uploadFor(rewriting, name, path)
}

/** Whether git keeps the folder only for what is written there later. */
const isPlaceholder = (path: string): boolean =>
  statSync(path).isDirectory() && readdirSync(path).every(name => /^\.(?:git)?(?:keep|ignore)$/.test(name))

/**
 * How a volume is made on the host. Whatever name the compose file gives it, it gets one of this project and environment: others
 * may use the same name. Only an external volume is taken as it is.
 */
export function volumeOnHost({ model, target }: Rewriting, key: string): VolumeDefinition {
  const definition = model.volumes?.[key] ?? {}
  const { external, name = key, driver_opts: { device = '' } = {} } = definition
  const isAnotherStacks = external && name.startsWith('plovin-') && !name.startsWith(`${target.project}_`)
  if (isAnotherStacks || (device && isKeptForProjects(device))) {
    throw new ComposeError(`The volume “${key}” is ${device || name}, which isn’t this project’s.`)
  }
  if (external) return { ...definition, name }
  const labels = { ...labelsOf(definition), ...target.stackLabels }
  return { ...definition, name: `${target.project}_${key}`, labels }
}
