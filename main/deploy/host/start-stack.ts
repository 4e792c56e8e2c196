// The third step of a product with a compose file: its other services first, which stay from version to version, then the
// new version beside the one that is live.

import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { shellQuoted } from '../../core/process'
import { digestsOf, isAtOrBelow } from '../compose/digests'
import { forHost } from '../compose/for-host'
import { type ComposeDocument, type HostCompose, type HostPaths, hostPaths } from '../compose/host-records'
import type { VolumeDefinition } from '../compose/model'
import { packFiles } from '../compose/pack-files'
import { defaultEnvFile } from '../compose/repository-files'
import { composeEnvText } from '../compose/variables'
import { StepError } from '../steps/errors'
import { containerLabels, imageName, shortHash, stackLabels, stackName } from '../steps/names'
import type { ComposePlan, StepContext, StepResult } from '../steps/records'
import { sizeText, tail } from '../steps/text'
import { builtImages, composeModel } from './compose-model'
import { composeUp, upFailure } from './compose-up'
import { type HostContainer, isNewer, LIST_CONTAINERS, overtaken, readContainers } from './containers'
import { inCommit } from './in-commit'
import { onHost } from './on-host'
import { changeStack, stackCommand } from './stack'
import { startNextToLive } from './start-container'
import { declaredBy } from './stored-data'
import { dockerProblem } from './transfer-image'
import { failedServices, waitForStack } from './wait-for-stack'

const SEND_MS = 120_000
const UP_MS = 5 * 60_000
/** The script prints one of these first when the host has no Docker Compose, or when the stack is another user's. */
const NO_COMPOSE = '#nocompose'
const OTHER_USER = '#other user'

export async function startStack(context: StepContext, compose: ComposePlan): Promise<StepResult> {
  const { home, containers } = await settleStack(context, compose)
  // The other services are shared by all versions: whoever deployed last has set them up.
  const ownContainers = containers.filter(({ isOwn }) => isOwn)
  if (ownContainers.some(one => one.running && isNewer(one, context))) throw overtaken(context)
  // When the version's container is there already, it may only have to be started, or not even that. But the services that it
  // needs can have stopped, or be another version's by now. again.json starts them without those that run only once.
  if (ownContainers.some(({ name }) => name === context.plan.container)) {
    await changeStack(context, compose, 'again.json')
  }

  const start = (startContext: StepContext, port: number) => upCompose(startContext, compose, home, port)
  const result = await startNextToLive(context, start, { listedContainers: containers })
  if (!compose.stack.length) return result

  const failures = await failedServices(context, stackCommand(compose.project), compose.stack)
  if (!failures.length) return result
  const { detail, fact } = result
  return { ...result, detail: [detail, ...failures].join(' · '), fact: fact && { ...fact, tone: 'warning' } }
}

/** The records as options of a command: "--label name=value" for each of them, where `option` is "--label ". */
const asOptions = (option: string, labels: Record<string, string>): string =>
  Object.entries(labels)
    .map(([name, value]) => `${option}${shellQuoted(`${name}=${value}`)}`)
    .join(' ')

/**
 * Finds the project's stack, whatever it was called when it was made, and makes its network when there is none yet.
 * Another project of the same name keeps its own. Answers the host's home folder, and what runs there.
 */
async function settleStack(
  context: StepContext,
  compose: ComposePlan,
): Promise<{ home: string; containers: HostContainer[] }> {
  const { project, environment, plan, host } = context
  const name = stackName(project, environment)
  const labels = stackLabels(context)
  const filters = asOptions('--filter label=', labels)
  const script = `docker compose version --short >/dev/null 2>&1 || { echo '${NO_COMPOSE}'; exit; }
taken() { docker network inspect "$1" || docker volume ls -q --filter label=com.docker.compose.project="$1" | grep .; }
settle() {
  stack=$({ docker network ls ${filters} --format '{{.Name}}'
    docker volume ls ${filters} --format '{{.Label "com.docker.compose.project"}}'; } | grep . | head -n 1)
  if [ -z "$stack" ]; then
    stack=${shellQuoted(name)}
    if taken "$stack" >/dev/null 2>&1; then stack=${shellQuoted(`${name}-${shortHash(project.id)}`)}; fi
  elif docker network inspect "$stack" >/dev/null 2>&1; then return
  fi
  docker network create ${asOptions('--label ', labels)} "$stack" >/dev/null
}
# Somebody else may have taken the name meanwhile.
settle 2>/dev/null || settle || { code=$?; echo "$HOME"; echo "$stack"; exit $code; }
# What the services keep lies in the folder of the user who has started them: from another one, they would start empty.
first=$(docker ps -a --filter label=com.docker.compose.project="$stack" --format '{{.Label "com.docker.compose.project.config_files"}}' | grep -m 1 /.plovin/)
first=\${first%%/.plovin/*}
if [ -d "$first" ] && [ "$(cd "$first" && pwd -P)" != "$(cd && pwd -P)" ]; then echo '${OTHER_USER}'; echo "$first"; exit; fi
echo "$HOME"
echo "$stack"
${LIST_CONTAINERS}`

  const { code, stdout, stderr } = await onHost(context, script, { echo: false })
  const [home = '', stack = name, ...containerLines] = stdout.split('\n')
  if (home === NO_COMPOSE) {
    throw new StepError(
      `Docker Compose isn’t installed on ${plan.host}.`,
      ['Install the Docker Compose plugin on the test host (the docker-compose-plugin package).'],
      { toolId: 'docker', code: 'no_compose' },
    )
  }
  if (home === OTHER_USER) {
    // Then the second line is that user's home folder.
    throw new StepError(
      `The other services of ${project.name} belong to another user on ${plan.host}, with their data.`,
      [`Log in as the user whose home folder is ${stack} (Integrations → Docker → remote host).`],
      { toolId: 'docker' },
    )
  }
  if (!home.startsWith('/')) throw new StepError(`Couldn’t read ${host?.user}’s home folder on ${plan.host}.`)
  if (code !== 0) {
    throw (
      dockerProblem(stderr, context) ??
      new StepError(`Couldn’t create the network ${stack} on ${plan.host}: ${tail(stderr, 1)}`, [
        'The host may have no addresses left for another network (docker network prune removes unused ones).',
      ])
    )
  }

  compose.project = stack
  await context.savePlan()
  return { home, containers: readContainers(context, containerLines.join('\n')) }
}

/** Starts the services that the new version needs, and then the new version itself on the host port. */
async function upCompose(
  context: StepContext,
  compose: ComposePlan,
  home: string,
  hostPort: number,
): Promise<void> {
  const { plan, setup, activity, add } = context
  const paths = hostPaths(home, compose.project, plan.container, plan.version)
  const hostCompose = await sendFiles(context, compose, paths, hostPort)
  const shortPath = (path: string) => path.replace(home, '~')
  add(`Compose files written to ${shortPath(paths.version)}.`)
  const count = Object.keys(setup?.env ?? {}).length
  if (count) {
    add(`${count} variable${count === 1 ? '' : 's'} written to ${shortPath(paths.vars)} (mode 600).`)
  }

  if (hostCompose.stack || hostCompose.uploads.has(sharedFiles(paths))) await changeStack(context, compose)
  if (hostCompose.stack) {
    await waitForStack(context, stackCommand(compose.project), compose.service, hostCompose.waits)
  }
  if (hostCompose.volumes.length) await makeVolumes(context, compose, hostCompose.volumes)

  activity(`Starting ${compose.service} on ${plan.host}…`)
  // Each start is a project of its own, or Compose would take the live container for an earlier state of this one.
  const ownProject = `${plan.container}-${shortHash(context.deployment.id)}`
    .toLowerCase()
    .replace(/[^a-z\d_-]/g, '-')
  const envFiles = [defaultsOf(paths), paths.vars].map(path => `--env-file ${shellQuoted(path)}`).join(' ')
  const command = `docker compose --ansi never -p ${shellQuoted(ownProject)} ${envFiles} -f ${shellQuoted(`${paths.version}/web.json`)}`
  await composeUp(context, `${command} up -d --no-deps`, UP_MS)
}

/** Default values of the compose file's variables: the repository's own .env. */
const defaultsOf = ({ version }: HostPaths): string => `${version}/defaults.env`

/** Files of the repository that the shared services read. */
const sharedFiles = ({ shared }: HostPaths): string => `${shared}/repo`

/**
 * Sends the compose files for the host, and all files that the services read there. web.json has the new version's own service,
 * and the folder "stack" what the shared ones need.
 */
function sendFiles(
  context: StepContext,
  compose: ComposePlan,
  paths: HostPaths,
  hostPort: number,
): Promise<HostCompose> {
  const { plan, project, setup, add } = context
  return inCommit(context, async folder => {
    const model = await composeModel(context, compose, folder)
    const images = builtImages(model, compose.service, imageName(project), plan.version)
    const image = images[compose.service] ?? model.services[compose.service]?.image
    const hostCompose = forHost(model, folder, {
      service: compose.service,
      project: compose.project,
      network: compose.project,
      images,
      declared: image ? await declaredBy(context, image) : [],
      container: plan.container,
      hostPort,
      containerPort: plan.containerPort,
      labels: containerLabels(context, hostPort),
      stackLabels: stackLabels(context),
      paths,
      setup,
    })
    for (const note of hostCompose.notes) add(note)

    // The shared services' files lie with the version first. stack.sh puts them into their place when these services change.
    const stackFolder = `${paths.version}/stack`
    const digests = await digestsOf(folder, hostCompose.uploads.get(sharedFiles(paths)) ?? [])
    for (const [target, files] of hostCompose.uploads) {
      if (target === sharedFiles(paths)) {
        const copies = `${stackFolder}/repo`
        await send(context, folder, copies, files, `rm -rf ${shellQuoted(copies)} &&`)
      } else {
        await send(context, folder, target, files)
      }
    }

    const envFile = defaultEnvFile(folder, compose.file)
    const defaults = envFile ? await readFile(join(folder, envFile), 'utf8') : ''
    const variables = composeEnvText(setup?.env ?? {})
    const filesOfStack = {
      ...stackFiles(hostCompose, digests, paths),
      'defaults.env': defaults,
      'variables.env': variables,
    }
    await write(context, {
      [`${paths.version}/web.json`]: JSON.stringify(hostCompose.web, null, 2),
      [defaultsOf(paths)]: defaults,
      [paths.vars]: variables,
      ...Object.fromEntries(
        Object.entries(filesOfStack).map(([name, text]) => [`${stackFolder}/${name}`, text]),
      ),
    })
    return hostCompose
  })
}

/**
 * The files that stack.sh reads, by their names. Its first lines say what each of them is for. Each service that reads files of
 * the repository gets a label with their digest, so that Compose restarts it when they have changed.
 */
function stackFiles(
  { stack, reads, waits }: HostCompose,
  digests: ReadonlyMap<string, string>,
  { shared }: HostPaths,
): Record<string, string> {
  const services = Object.entries(stack?.services ?? {})
  const allFiles = [...digests]
  for (const [name, service] of services) {
    const readPaths = [...(reads.get(name) ?? [])]
    const filesRead = allFiles.filter(([path]) => readPaths.some(readPath => isAtOrBelow(path, readPath)))
    if (filesRead.length) service.labels = { ...service.labels, 'plovin.files': shortHash(filesRead) }
  }

  const volumes = services
    .flatMap(([, { volumes = [] }]) => volumes)
    .map(mount => {
      const { type, source = '' } = typeof mount === 'string' ? {} : mount
      if (type === 'volume') return stack?.volumes?.[source]?.name ?? ''
      if (source.startsWith(shared)) return source
      return ''
    })

  const lines = (texts: readonly string[]) => texts.map(text => `${text}\n`).join('')
  return {
    ...(stack && {
      'stack.json': JSON.stringify(stack, null, 2),
      'again.json': JSON.stringify({ ...stack, services: withoutOneTime(stack.services, waits) }, null, 2),
    }),
    files: lines(allFiles.map(([path, digest]) => `${digest} ${path}`)),
    services: lines(services.map(([name]) => name)),
    volumes: lines(volumes.filter(Boolean)),
  }
}

/**
 * The services without those that run once and end, such as migrations: those of an earlier version may not run again after those
 * of a later one.
 */
function withoutOneTime(
  services: ComposeDocument['services'],
  waits: HostCompose['waits'],
): ComposeDocument['services'] {
  const dependencies = Object.values(services).flatMap(({ depends_on = {} }) => Object.entries(depends_on))
  const allWaits = [...waits, ...dependencies.map(([service, { condition }]) => ({ service, condition }))]
  const oneTimeServices = new Set(
    allWaits
      .filter(({ condition }) => condition === 'service_completed_successfully')
      .map(({ service }) => service),
  )
  const withoutThem = <T>(byService: Record<string, T>) =>
    Object.fromEntries(Object.entries(byService).filter(([name]) => !oneTimeServices.has(name)))

  const lastingServices = Object.entries(withoutThem(services)).map(([name, service]) => [
    name,
    { ...service, depends_on: service.depends_on && withoutThem(service.depends_on) },
  ])
  return Object.fromEntries(lastingServices)
}

/** Sends files of the repository to a folder on the host. `prepare` is the beginning of the command there. */
async function send(
  context: StepContext,
  folder: string,
  target: string,
  files: Set<string>,
  prepare = '',
): Promise<void> {
  const { plan, env, add } = context
  const { base64, bytes } = await packFiles(folder, files, env)
  const quotedTarget = shellQuoted(target)
  const { code, stderr } = await onHost(
    context,
    `${prepare} umask 022 && mkdir -p ${quotedTarget} && base64 -d | tar -xzof - -C ${quotedTarget}`,
    { echo: false, input: base64, timeoutMs: SEND_MS },
  )
  if (code !== 0) {
    const why = tail(stderr, 1) || `exit ${code}`
    throw (
      dockerProblem(stderr, context) ??
      new StepError(`Couldn’t copy the repository files to ${plan.host}: ${why}`)
    )
  }
  const names = [...files].map(path => path || 'The repository').join(', ')
  add(`${names} copied to ${target.replace(/^.*?\/\.plovin\//, '~/.plovin/')} (${sizeText(bytes)}).`)
}

/** Writes the files, by their paths on the host. Only the user may read them, since they have passwords in them. */
async function write(context: StepContext, files: Record<string, string>): Promise<void> {
  const lines = Object.entries(files).flatMap(([path, text]) => [
    `mkdir -p ${shellQuoted(dirname(path))}`,
    `printf %s ${shellQuoted(text)} >${shellQuoted(path)}`,
  ])
  const input = ['umask 077', ...lines, 'chmod 700 "$HOME"/.plovin'].join(' &&\n')
  const { code, stderr } = await onHost(context, 'sh -s', { echo: false, input })
  if (code === 0) return
  throw (
    dockerProblem(stderr, context) ??
    new StepError(`Couldn’t write the compose files on ${context.plan.host}: ${tail(stderr, 1)}`)
  )
}

/**
 * Makes the volumes of the new version's own service. Compose makes only those that belong to one Compose project, and each
 * version is a project of its own.
 */
async function makeVolumes(
  context: StepContext,
  compose: ComposePlan,
  volumes: readonly VolumeDefinition[],
): Promise<void> {
  const commands = volumes.map(({ name = '', driver, driver_opts = {}, labels = {} }) => {
    const allLabels = { ...(labels as Record<string, string>), 'com.docker.compose.project': compose.project }
    const options = [
      ...(driver ? [`--driver ${shellQuoted(driver)}`] : []),
      asOptions('--opt ', driver_opts),
      asOptions('--label ', allLabels),
    ].join(' ')
    const volume = shellQuoted(name)
    return `{ docker volume inspect ${volume} >/dev/null 2>&1 || docker volume create ${options} ${volume}; }`
  })
  // The commands go through the input: others can read the command lines, and the options of a network drive have its password.
  const input = commands
    .join(' && ')
    // Compose writes a dollar sign twice.
    .replaceAll('$$', () => '$')
  const { code, stdout, stderr } = await onHost(context, 'sh -s', { echo: false, input })
  if (code !== 0) throw upFailure(context, `${stdout}\n${stderr}`)
}
