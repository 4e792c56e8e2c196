// Turns a repository's compose model into what runs on a host. The service that the address leads to becomes a project
// of its own, so that its next version can start beside it. The others, databases above all, stay from version to version.

import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { DeploySetup } from '../../../common/deploy-setup'
import { servicePorts } from '../../agents'
import { OS } from '../../core/platform'
import { folderAt, isStoredAt, volumeKey } from '../host/stored-paths'
import { isKeptForProjects, withinBounds } from './bounds'
import {
  ComposeError,
  type ComposeModel,
  type ComposeMount,
  type FileDefinition,
  type ServiceDefinition,
  type VolumeDefinition,
} from './model'
import { composeOptions } from './options'
import { committed, envFilesOf, localPath, pathInside } from './repository-files'

export interface HostPaths {
  /** The host's folder for data that stays when another version is deployed. */
  shared: string
  version: string
  /** The file with the setup's variables. */
  vars: string
  /** What the other services run with. */
  stack: string
}

export const hostPaths = (home: string, project: string, container: string, version: string): HostPaths => ({
  stack: `${home}/.plovin/${project}/stack`,
  shared: `${home}/.plovin/${project}/shared`,
  version: `${home}/.plovin/${project}/versions/${version}`,
  vars: `${home}/.plovin/${container}.env`,
})

export interface HostTarget {
  /** The one that the address leads to. */
  service: string
  /** The Compose project of the other services. */
  project: string
  network: string
  /** By the service that builds them. */
  images: Readonly<Record<string, string>>
  container: string
  hostPort: number
  containerPort: number
  /** Labels of the container that the address leads to. */
  labels: Record<string, string>
  stackLabels: Record<string, string>
  paths: HostPaths
  setup: Partial<DeploySetup> | null
  /** Folders of the service that its image keeps out of itself. */
  declared: readonly string[]
}

export interface ComposeDocument {
  services: Record<string, ServiceDefinition>
  networks: Record<string, { name: string; external: true }>
  volumes?: Record<string, VolumeDefinition>
  secrets?: Record<string, FileDefinition>
  configs?: Record<string, FileDefinition>
}

export interface HostCompose {
  /** The other services; null when there are none. */
  stack: ComposeDocument | null
  web: ComposeDocument
  /** By the folder on the host: the files of the repository that it gets. An empty path is all of it. */
  uploads: Map<string, Set<string>>
  /** Those that have to be there before the service starts. */
  volumes: VolumeDefinition[]
  /** What the service needs of the others. */
  waits: { service: string; condition: string }[]
  /** By the other services: the files of the repository that they read. An empty path is all of it. */
  reads: Map<string, Set<string>>
  /** For the log. */
  notes: string[]
}

const NETWORK = 'plovin'
/** Marks a service whose author has written no restart policy down. */
export const NO_POLICY = 'plovin.restart'
/** The other services' variables, in their own folder. */
const VARIABLES = 'variables.env'

export function forHost(model: ComposeModel, repo: string, target: HostTarget): HostCompose {
  const ownPorts = target.setup?.ports ?? []
  const { service: routed, paths, project } = target
  const { [routed]: web, ...others } = model.services
  if (!web) {
    throw new ComposeError(`There’s no “${routed}” service in the compose file.`, [
      'Pick the service the test address routes to again (environment setup).',
    ])
  }
  const uploads: HostCompose['uploads'] = new Map()
  const notes: string[] = []
  /** What a link in the repository leads to: alone, it would lead nowhere on the host. */
  const linked = (path: string): string => committed(repo, join(repo, path)) ?? path
  const copied = (folder: string, link: string): string => {
    const path = linked(link)
    const place = `${folder}/repo`
    uploads.set(place, (uploads.get(place) ?? new Set()).add(path))
    return path ? `${place}/${path}` : place
  }
  const isThere = (path: string) => existsSync(join(repo, path))
  const reads: HostCompose['reads'] = new Map()
  const noteRead = (name: string, path: string) =>
    reads.set(name, (reads.get(name) ?? new Set()).add(linked(path)))
  const copiedFor = (name: string, path: string): string => {
    if (name === routed) return copied(paths.version, path)
    noteRead(name, path)
    return copied(paths.shared, path)
  }

  /** Null: the service does without. */
  function bindSource(name: string, { build }: ServiceDefinition, { source = '', target: to }: ComposeMount) {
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
    if (!isThere(path) || isPlaceholder(join(repo, path))) {
      const how = isThere(path) ? 'is empty' : 'isn’t'
      notes.push(
        `${name}: ${path} ${how} in the repository; ${to} gets a folder kept on the host across deployments.`,
      )
      return `${paths.shared}/data/${path}`
    }
    if (build) {
      notes.push(`${name}: ${path || '.'} → ${to} isn’t mounted (the image has the code).`)
      return null
    }
    return copiedFor(name, path)
  }

  const used = { web: new Set<string>(), stack: new Set<string>() }
  /** Docker would give each version an empty one. */
  function stored(path: string): ComposeMount {
    const source = volumeKey(project, path)
    used.web.add(source)
    return { type: 'volume', source, target: path }
  }
  function mounts(name: string, service: ServiceDefinition): ServiceDefinition['volumes'] {
    const all = service.volumes ?? []
    const inMemory = [service.tmpfs ?? []].flat().map(place => String(place).replace(/:.*/, ''))
    const targets = [
      ...all.map(mount => (typeof mount === 'string' ? mount : (mount.target ?? ''))),
      ...inMemory,
    ].map(folderAt)
    const declared = name === routed ? target.declared.filter(path => !targets.includes(path)) : []
    const kept = all.flatMap((mount): (string | ComposeMount)[] => {
      if (typeof mount === 'string') return [mount]
      const { type, target: to = '' } = mount
      if (type === 'volume' && service.build && !isStoredAt(to)) {
        notes.push(`${name}: ${to} isn’t mounted (the image has it).`)
        return []
      }
      if (!mount.source) return [type === 'volume' && name === routed ? stored(to) : mount]
      if (type === 'volume') used[name === routed ? 'web' : 'stack'].add(mount.source)
      if (type !== 'bind') return [mount]
      const source = bindSource(name, service, mount)
      return source === null ? [] : [{ ...mount, source }]
    })
    const both = [...kept, ...declared.map(stored)]
    return both.length ? both : undefined
  }

  function envFiles(name: string, service: ServiceDefinition): ServiceDefinition['env_file'] {
    let needsVariables = Boolean(service.build)
    const kept = envFilesOf(service).flatMap(({ path, required }) => {
      const inside = pathInside(repo, path)
      if (inside && isThere(inside)) return [{ path: copiedFor(name, inside), required: true }]
      if (inside === null && !localPath(path) && !isKeptForProjects(path)) return [{ path, required }]
      needsVariables ||= required
      return []
    })
    if (needsVariables) {
      kept.push({ path: name === routed ? paths.vars : `${paths.stack}/${VARIABLES}`, required: true })
    }
    return kept.length ? kept : undefined
  }

  function common(name: string, service: ServiceDefinition): ServiceDefinition {
    const { build, develop, profiles, container_name, models, ports, ...rest } = withinBounds(service, what =>
      notes.push(`${name}: “${what}” isn’t kept, since it is another project’s.`),
    )
    const image = target.images[name]
    if (build && !image) {
      throw new ComposeError(`No image was built for ${name}.`, ['Deploy again from step 1.'])
    }
    const aliases = Object.values(service.networks ?? {}).flatMap(network => network?.aliases ?? [])
    return {
      ...rest,
      // What was built here is in no registry: whatever has its name there is a stranger's.
      ...(build && { image, pull_policy: 'never' }),
      ...(!service.network_mode && {
        networks: { [NETWORK]: { aliases: [...new Set([name, ...aliases])] } },
      }),
      volumes: mounts(name, service),
      env_file: envFiles(name, service),
      labels: { ...labelsOf(service), ...(name === routed ? target.labels : target.stackLabels) },
      ...composeOptions(target.setup, service),
    }
  }

  function stackService(name: string, service: ServiceDefinition): ServiceDefinition {
    if (service.ports?.length) {
      const ports = servicePorts({ ports: service.ports })
      notes.push(
        `${name}: its ports aren’t published on the test host (the services reach it as ${name}:${ports.join(', ')}).`,
      )
    }
    for (const file of [
      ...filesOf(service.secrets, model.secrets),
      ...filesOf(service.configs, model.configs),
    ]) {
      const path = pathInside(repo, file)
      if (path !== null) noteRead(name, path)
    }
    const { [routed]: _, ...needs } = service.depends_on ?? {}
    const rewritten = common(name, service)
    if (!service.restart && !service.deploy?.restart_policy) {
      rewritten.labels = { ...rewritten.labels, [NO_POLICY]: '' }
    }
    const others = (names?: string[]) => {
      const kept = names?.filter(entry => entry.split(':', 1)[0] !== routed)
      return kept?.length ? kept : undefined
    }
    return {
      ...rewritten,
      depends_on: Object.keys(needs).length ? needs : undefined,
      links: others(service.links),
      volumes_from: others(service.volumes_from),
    }
  }

  function routedService(service: ServiceDefinition): ServiceDefinition {
    if (service.volumes_from?.length) {
      notes.push(`${routed}: volumes_from isn’t kept (the other services run in another compose project).`)
    }
    const { depends_on, links, volumes_from, scale, ...rest } = common(routed, service)
    const { replicas, ...deploy } = service.deploy ?? {}
    const ports = ownPorts.length ? ownPorts : [{ container: target.containerPort, host: target.hostPort }]
    return {
      ...rest,
      container_name: target.container,
      ports: ports.map(({ container, host }) => ({
        target: container,
        published: String(host),
        protocol: 'tcp',
      })),
      restart: service.restart ?? 'unless-stopped',
      deploy: Object.keys(deploy).length ? deploy : undefined,
    }
  }

  /** A name of their own choice doesn't make them another project's, or the other environment's. */
  const volume = (key: string): VolumeDefinition => {
    const definition = model.volumes?.[key] ?? {}
    const { external, name = key, driver_opts: { device = '' } = {} } = definition
    if (
      (external && name.startsWith('plovin-') && !name.startsWith(`${project}_`)) ||
      (device && isKeptForProjects(device))
    ) {
      throw new ComposeError(`The volume “${key}” is ${device || name}, which isn’t this project’s.`)
    }
    if (external) return { ...definition, name }
    const labels = { ...labelsOf(definition), ...target.stackLabels }
    return { ...definition, name: `${project}_${key}`, labels }
  }
  const volumes = (keys: Set<string>, define: (key: string) => VolumeDefinition) =>
    keys.size ? Object.fromEntries([...keys].map(key => [key, define(key)])) : undefined

  const services = Object.fromEntries(
    Object.entries(others).map(([name, service]) => [name, stackService(name, service)]),
  )
  const routedOne = routedService(web)
  const files = {
    secrets: fileDefs('secret', model.secrets, repo, path => copied(paths.shared, path)),
    configs: fileDefs('config', model.configs, repo, path => copied(paths.shared, path)),
  }
  const networks = { [NETWORK]: { name: target.network, external: true } } as const
  return {
    stack: Object.keys(others).length
      ? { services, networks, volumes: volumes(used.stack, volume), ...files }
      : null,
    web: {
      services: { [routed]: routedOne },
      networks,
      volumes: volumes(used.web, key => ({ external: true, name: volume(key).name })),
      ...files,
    },
    uploads,
    volumes: [...used.web].map(volume).filter(({ external }) => !external),
    waits: Object.entries(web.depends_on ?? {}).flatMap(([service, { condition = 'service_started' }]) =>
      service in others ? [{ service, condition }] : [],
    ),
    reads,
    notes,
  }
}

/** Whether git keeps the folder only for what is written there later. */
const isPlaceholder = (path: string): boolean =>
  statSync(path).isDirectory() && readdirSync(path).every(name => /^\.(?:git)?(?:keep|ignore)$/.test(name))

/** Without those by which the application and Compose find what belongs to a project. */
const labelsOf = ({ labels = {} }: Pick<ServiceDefinition, 'labels'>): Record<string, string> => {
  const all = Array.isArray(labels)
    ? labels.map(label => [label.split('=', 1)[0] ?? '', label.split('=').slice(1).join('=')] as const)
    : Object.entries(labels)
  return Object.fromEntries(all.filter(([name]) => !/^(?:plovin|com\.docker\.compose)\./.test(name)))
}

const filesOf = (
  used: (string | { source: string })[] = [],
  definitions: Record<string, FileDefinition> = {},
): string[] =>
  used.flatMap(entry => definitions[typeof entry === 'string' ? entry : entry.source]?.file ?? [])

/** Secrets and configs that are read from files. */
function fileDefs(
  kind: 'secret' | 'config',
  definitions: Record<string, FileDefinition> | undefined,
  repo: string,
  copied: (path: string) => string,
): Record<string, FileDefinition> | undefined {
  const all = Object.entries(definitions ?? {}).map(([key, definition]) => {
    const { file } = definition
    if (!file) return [key, definition]
    const path = pathInside(repo, file)
    if (path !== null && existsSync(join(repo, path))) return [key, { ...definition, file: copied(path) }]
    if (path === null && !localPath(file) && !isKeptForProjects(file)) return [key, definition]
    const problem =
      path === null && !localPath(file)
        ? `${file}, where other projects’ files are`
        : path === null
          ? `${file}, a file on ${OS.thisDevice}`
          : `${path}, which isn’t in the repository`
    throw new ComposeError(`The ${kind} “${key}” reads ${problem}.`, [
      'Commit it, or give it `environment:` and set that variable in the environment setup.',
    ])
  })
  return all.length ? Object.fromEntries(all) : undefined
}
