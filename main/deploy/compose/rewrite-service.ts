// Rewrites the services of a compose file for a host: the one that the address leads to, and the others.

import { servicePorts } from '../../agents'
import { isKeptForProjects, withinBounds } from './bounds'
import { labelsOf } from './labels'
import { ComposeError, type FileDefinition, type ServiceDefinition } from './model'
import { mountsOf } from './mounts'
import { composeOptions } from './options'
import { envFilesOf, localPath, pathInside } from './repository-files'
import { isInRepository, noteRead, type Rewriting, uploadFor } from './rewriting'

/** The network's name within the documents. On the host it is called as the target says. */
export const NETWORK = 'plovin'
/**
 * The label of a service whose author has written no restart policy down. If it still runs when the version has passed, the
 * host is told to start it again after a restart.
 */
export const NO_POLICY = 'plovin.restart'
/** The file with the other services' variables, in their own folder. */
const VARIABLES = 'variables.env'

/** One of the other services. They start before the routed one, and know nothing of it. */
export function stackService(
  rewriting: Rewriting,
  name: string,
  service: ServiceDefinition,
): ServiceDefinition {
  const { model, repo, notes, target } = rewriting
  if (service.ports?.length) {
    const ports = servicePorts({ ports: service.ports })
    notes.push(
      `${name}: its ports aren’t published on the test host (the services reach it as ${name}:${ports.join(', ')}).`,
    )
  }
  // The service has to be restarted when one of these files has changed.
  const files = [...filesOf(service.secrets, model.secrets), ...filesOf(service.configs, model.configs)]
  for (const file of files) {
    const path = pathInside(repo, file)
    if (path !== null) noteRead(rewriting, name, path)
  }

  const rewritten = commonParts(rewriting, name, service)
  if (!service.restart && !service.deploy?.restart_policy) {
    rewritten.labels = { ...rewritten.labels, [NO_POLICY]: '' }
  }
  const { [target.service]: _, ...dependencies } = service.depends_on ?? {}
  return {
    ...rewritten,
    depends_on: Object.keys(dependencies).length ? dependencies : undefined,
    links: withoutService(service.links, target.service),
    volumes_from: withoutService(service.volumes_from, target.service),
  }
}

/** The entries that name other services, as "database" or "database:db". Undefined: there are none. */
function withoutService(entries: string[] | undefined, service: string): string[] | undefined {
  const remaining = entries?.filter(entry => entry.split(':', 1)[0] !== service)
  return remaining?.length ? remaining : undefined
}

/** The service that the address leads to. It has a Compose project of its own, and so can't depend on the others there. */
export function routedService(rewriting: Rewriting, service: ServiceDefinition): ServiceDefinition {
  const { target, notes } = rewriting
  if (service.volumes_from?.length) {
    notes.push(
      `${target.service}: volumes_from isn’t kept (the other services run in another compose project).`,
    )
  }
  const rewritten = commonParts(rewriting, target.service, service)
  // Its container gets a fixed name, which only one can have: so `scale` and `replicas` go as well.
  const { depends_on, links, volumes_from, scale, ...definition } = rewritten
  const { replicas, ...deploy } = service.deploy ?? {}
  const chosenPorts = target.setup?.ports ?? []
  const ports = chosenPorts.length
    ? chosenPorts
    : [{ container: target.containerPort, host: target.hostPort }]
  return {
    ...definition,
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

/** What is rewritten in the same way for every service. */
function commonParts(rewriting: Rewriting, name: string, service: ServiceDefinition): ServiceDefinition {
  const { target, notes } = rewriting
  const allowed = withinBounds(service, refused =>
    notes.push(`${name}: “${refused}” isn’t kept, since it is another project’s.`),
  )
  // These aren't kept. Names and ports could be taken on the host, and which services run is settled, whatever their profiles say.
  const { build, develop, profiles, container_name, models, ports, ...definition } = allowed
  const image = target.images[name]
  if (build && !image) {
    throw new ComposeError(`No image was built for ${name}.`, ['Deploy again from step 1.'])
  }
  const aliases = Object.values(service.networks ?? {}).flatMap(network => network?.aliases ?? [])
  return {
    ...definition,
    // What was built here is in no registry: whatever has its name there is a stranger's.
    ...(build && { image, pull_policy: 'never' }),
    ...(!service.network_mode && {
      networks: { [NETWORK]: { aliases: [...new Set([name, ...aliases])] } },
    }),
    volumes: mountsOf(rewriting, name, service),
    env_file: envFilesOnHost(rewriting, name, service),
    labels: {
      ...labelsOf(service),
      ...(name === target.service ? target.labels : target.stackLabels),
    },
    ...composeOptions(target.setup, service),
  }
}

/** The setup's variables stand in for the files that the repository lacks, and every service that is built gets them. */
function envFilesOnHost(
  rewriting: Rewriting,
  name: string,
  service: ServiceDefinition,
): ServiceDefinition['env_file'] {
  const { repo, target } = rewriting
  let needsVariables = Boolean(service.build)
  const files = envFilesOf(service).flatMap(({ path, required }) => {
    const inside = pathInside(repo, path)
    if (inside && isInRepository(rewriting, inside)) {
      return [{ path: uploadFor(rewriting, name, inside), required: true }]
    }
    const isOnHost = inside === null && !localPath(path) && !isKeptForProjects(path)
    if (isOnHost) return [{ path, required }]
    needsVariables ||= required
    return []
  })
  if (needsVariables) {
    const { paths } = target
    const path = name === target.service ? paths.vars : `${paths.stack}/${VARIABLES}`
    files.push({ path, required: true })
  }
  return files.length ? files : undefined
}

/** The files of the secrets or configs that a service uses. */
const filesOf = (
  used: (string | { source: string })[] = [],
  definitions: Record<string, FileDefinition> = {},
): string[] =>
  used.flatMap(entry => definitions[typeof entry === 'string' ? entry : entry.source]?.file ?? [])
