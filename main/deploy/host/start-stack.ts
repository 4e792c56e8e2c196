// The third step of a product with a compose file: its other services first, which stay from version to version, then the
// new version beside the one that is live.

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { shellQuoted } from '../../core/process'
import { forHost, type HostCompose, type HostPaths, hostPaths } from '../compose/for-host'
import type { VolumeDefinition } from '../compose/model'
import { packFiles } from '../compose/pack-files'
import { type ComposeRow, parsePs } from '../compose/ps'
import { composeEnvText } from '../compose/variables'
import { Canceled, StepError } from '../steps/errors'
import { containerLabels, imageName, shortHash, stackName } from '../steps/names'
import type { ComposePlan, StepContext, StepResult } from '../steps/records'
import { lineLevel, sizeText, tail } from '../steps/text'
import { builtImages, composeModel } from './compose-model'
import { isNewer, listContainers } from './containers'
import { inCommit } from './in-commit'
import { onHost } from './on-host'
import { portTaken } from './run-single'
import { overtaken, startBeside } from './start-container'
import { dockerProblem } from './transfer-image'

const SEND_MS = 120_000
const STACK_UP_MS = 15 * 60_000
const UP_MS = 5 * 60_000
const STACK_WAIT_MS = 180_000
const NO_COMPOSE = '#nocompose'

export async function startStack(context: StepContext, compose: ComposePlan): Promise<StepResult> {
  const home = await settleStack(context, compose)
  // The other services are shared by all versions: whoever deployed last has set them up.
  const containers = await listContainers(context)
  if (containers.some(one => one.running && isNewer(one, context))) throw overtaken(context)
  const { container, version } = context.plan
  if (compose.stack.length && containers.some(({ name }) => name === container)) {
    // It may only have to be started, or not even that. What it needs can have stopped, or be another version's by now.
    const paths = hostPaths(home, compose.project, container, version)
    const files = [`${paths.version}/stack.json`, defaultsOf(paths), paths.vars].map(shellQuoted)
    const { code } = await onHost(context, `ls ${files.join(' ')}`, { echo: false })
    if (code === 0) await upStack(context, compose, composeCommand(paths, compose.project, 'stack.json'))
  }
  return startBeside(context, (context, port) => upCompose(context, compose, home, port))
}

/** By which a stack and its data are found again. */
const stackLabels = ({ project, environment }: StepContext): Record<string, string> => ({
  'plovin.stack': project.id,
  'plovin.environment': environment,
})

const asOptions = (option: string, labels: Record<string, string>): string =>
  Object.entries(labels)
    .map(([name, value]) => `${option}${shellQuoted(`${name}=${value}`)}`)
    .join(' ')

/**
 * Finds the project's stack, whatever it was called when it was made, and makes its network when there is none yet.
 * Another project of the same name keeps its own. Answers the host's home folder.
 */
async function settleStack(context: StepContext, compose: ComposePlan): Promise<string> {
  const { project, environment, plan, host } = context
  const name = stackName(project, environment)
  const labels = stackLabels(context)
  const own = asOptions('--filter label=', labels)
  const script = `docker compose version --short >/dev/null 2>&1 || { echo '${NO_COMPOSE}'; exit; }
stack=$({ docker network ls ${own} --format '{{.Name}}'
  docker volume ls ${own} --format '{{.Label "com.docker.compose.project"}}'; } | grep . | head -n 1)
taken() { docker network inspect "$1" || docker volume ls -q --filter label=com.docker.compose.project="$1" | grep .; }
if [ -z "$stack" ]; then
  stack=${shellQuoted(name)}
  if taken "$stack" >/dev/null 2>&1; then stack=${shellQuoted(`${name}-${shortHash(project.id)}`)}; fi
fi
echo "$HOME"
echo "$stack"
docker network inspect "$stack" >/dev/null 2>&1 || docker network create ${asOptions('--label ', labels)} "$stack" >/dev/null`
  const { code, stdout, stderr } = await onHost(context, script, { echo: false })
  const [home = '', stack = name] = stdout.split('\n')
  if (home === NO_COMPOSE) {
    throw new StepError(
      `Docker Compose isn’t installed on ${plan.host}.`,
      ['Install the Docker Compose plugin on the test host (the docker-compose-plugin package).'],
      { toolId: 'docker' },
    )
  }
  if (!home.startsWith('/')) throw new StepError(`Couldn’t read ${host?.user}’s home folder on ${plan.host}.`)
  if (code !== 0) {
    throw (
      dockerProblem(stderr, context) ??
      new StepError(`Couldn’t create the network ${stack} on ${plan.host}: ${tail(stderr, 1)}`)
    )
  }
  compose.project = stack
  await context.savePlan()
  return home
}

async function upCompose(
  context: StepContext,
  compose: ComposePlan,
  home: string,
  hostPort: number,
): Promise<void> {
  const { plan, project, setup, activity, add } = context
  const { container, version } = plan
  const paths = hostPaths(home, compose.project, container, version)
  const parts = await inCommit(context, async folder => {
    const model = await composeModel(context, compose, folder)
    const parts = forHost(model, folder, {
      ...{ service: compose.service, project: compose.project, network: compose.project },
      images: builtImages(model, compose.service, imageName(project), version),
      ...{ container, hostPort, containerPort: plan.containerPort, ports: setup?.ports ?? [] },
      labels: containerLabels(context, hostPort),
      stackLabels: stackLabels(context),
      ...{ paths, extraHosts: setup?.extraHosts ?? [] },
    })
    for (const note of parts.notes) add(note)
    for (const [place, files] of parts.uploads) await send(context, folder, place, files)
    const own = join(folder, dirname(compose.file), '.env')
    await write(context, {
      [`${paths.version}/stack.json`]: parts.stack && JSON.stringify(parts.stack, null, 2),
      [`${paths.version}/web.json`]: JSON.stringify(parts.web, null, 2),
      // What the repository itself has for its variables.
      [defaultsOf(paths)]: existsSync(own) ? await readFile(own, 'utf8') : '',
      [paths.vars]: composeEnvText(setup?.env ?? {}),
    })
    return parts
  })
  const shown = (path: string) => path.replace(home, '~')
  add(`Compose files written to ${shown(paths.version)}.`)
  const count = Object.keys(setup?.env ?? {}).length
  if (count) add(`${count} variable${count === 1 ? '' : 's'} written to ${shown(paths.vars)} (mode 600).`)

  if (parts.stack) {
    const stack = composeCommand(paths, compose.project, 'stack.json')
    await upStack(context, compose, stack)
    await waitForStack(context, stack, compose.service, parts.waits)
  }
  if (parts.volumes.length) await makeVolumes(context, compose, parts.volumes)
  activity(`Starting ${compose.service} on ${plan.host}…`)
  // Each start is a project of its own, or Compose would take the live container for an earlier state of this one.
  const own = `${container}-${shortHash(context.deployment.id)}`.toLowerCase().replace(/[^a-z\d_-]/g, '-')
  await up(context, `${composeCommand(paths, own, 'web.json')} up -d --no-deps`, UP_MS)
}

const defaultsOf = ({ version }: HostPaths): string => `${version}/defaults.env`

const composeCommand = (paths: HostPaths, name: string, file: 'stack.json' | 'web.json'): string =>
  [
    `docker compose --ansi never -p ${shellQuoted(name)}`,
    `--env-file ${shellQuoted(defaultsOf(paths))} --env-file ${shellQuoted(paths.vars)}`,
    `-f ${shellQuoted(`${paths.version}/${file}`)}`,
  ].join(' ')

async function upStack(context: StepContext, { stack }: ComposePlan, command: string): Promise<void> {
  context.activity(`Starting ${stack.join(', ')} on ${context.plan.host}…`)
  await up(context, `${command} up -d --remove-orphans`, STACK_UP_MS)
}

async function send(context: StepContext, folder: string, place: string, files: Set<string>): Promise<void> {
  const { plan, env, add } = context
  const { base64, bytes } = await packFiles(folder, files, env)
  const to = shellQuoted(place)
  const { code, stderr } = await onHost(
    context,
    `umask 022 && mkdir -p ${to} && base64 -d | tar -xzof - -C ${to}`,
    { echo: false, input: base64, timeoutMs: SEND_MS },
  )
  if (code !== 0) {
    throw (
      dockerProblem(stderr, context) ??
      new StepError(
        `Couldn’t copy the repository files to ${plan.host}: ${tail(stderr, 1) || `exit ${code}`}`,
      )
    )
  }
  const names = [...files].map(path => path || 'The repository').join(', ')
  add(`${names} copied to ${place.replace(/^.*?\/\.plovin\//, '~/.plovin/')} (${sizeText(bytes)}).`)
}

/** Only for the user's own eyes: they have passwords in them. */
async function write(context: StepContext, files: Record<string, string | null>): Promise<void> {
  const lines = Object.entries(files).flatMap(([path, text]) =>
    text === null
      ? []
      : [`mkdir -p ${shellQuoted(dirname(path))}`, `printf %s ${shellQuoted(text)} >${shellQuoted(path)}`],
  )
  const input = ['umask 077', ...lines, 'chmod 700 "$HOME"/.plovin'].join(' &&\n')
  const { code, stderr } = await onHost(context, 'sh -s', { echo: false, input })
  if (code === 0) return
  throw (
    dockerProblem(stderr, context) ??
    new StepError(`Couldn’t write the compose files on ${context.plan.host}: ${tail(stderr, 1)}`)
  )
}

/** Those of the new version alone. Compose makes only what belongs to one project. */
async function makeVolumes(
  context: StepContext,
  compose: ComposePlan,
  volumes: readonly VolumeDefinition[],
): Promise<void> {
  const commands = volumes.map(({ name = '', driver, driver_opts = {}, labels = {} }) => {
    const all = { ...(labels as Record<string, string>), 'com.docker.compose.project': compose.project }
    const options = [
      ...(driver ? [`--driver ${shellQuoted(driver)}`] : []),
      asOptions('--opt ', driver_opts),
      asOptions('--label ', all),
    ].join(' ')
    const volume = shellQuoted(name)
    return `{ docker volume inspect ${volume} >/dev/null 2>&1 || docker volume create ${options} ${volume}; }`
  })
  const { code, stdout, stderr } = await onHost(context, commands.join(' && '), { echo: false })
  if (code !== 0) throw upFailure(context, `${stdout}\n${stderr}`)
}

/** Ending ssh doesn't end what it has started there. So the command ends with its own input. */
const endingWithInput = (command: string): string => `exec 3<&0
${command} </dev/null 2>&1 & work=$!
{ cat <&3; kill $work; } >/dev/null 2>&1 & watch=$!
wait $work; result=$?
kill $watch
exit $result`

async function up(context: StepContext, command: string, timeoutMs: number): Promise<void> {
  const { add } = context
  add(command, 'cmd')
  const { code, stdout, stderr } = await onHost(context, endingWithInput(command), {
    ...{ echo: false, timeoutMs },
    onStdin: () => {},
    onShown: (_, line) => line.trim() && add(line, lineLevel(line)),
    late: new StepError('docker compose up didn’t finish in time.', [
      'Pulling an image is slow from the test host.',
      'A service doesn’t start (the log above has its output).',
    ]),
  })
  if (code !== 0) throw upFailure(context, `${stdout}\n${stderr}`)
}

const PULL_REFUSED =
  /pull access denied|manifest unknown|manifest for .* not found|unauthorized|denied: requested access/i

function upFailure(context: StepContext, said: string): StepError {
  const last = tail(said, 1)
  if (PULL_REFUSED.test(said)) {
    return new StepError(`${context.plan.host} couldn’t pull an image: ${last}`, [
      'The image is private: log the host in to its registry (docker login, on the host).',
      'The image or its tag doesn’t exist.',
    ])
  }
  return (
    portTaken(said, context) ??
    dockerProblem(said, context) ??
    new StepError(`docker compose up failed: ${last}`, [
      'A service’s definition doesn’t work on the test host (the log above has Compose’s error).',
    ])
  )
}

/** What the new version needs has to work before it starts. */
async function waitForStack(
  context: StepContext,
  command: string,
  routed: string,
  waits: HostCompose['waits'],
): Promise<void> {
  if (!waits.length) return
  const { signal, activity, add } = context
  const names = waits.map(({ service }) => service).join(', ')
  activity(`Waiting for ${names}…`)
  const latest = Date.now() + STACK_WAIT_MS
  for (let pause = 300; ; pause = Math.min(pause * 1.5, 3000)) {
    const { stdout } = await onHost(context, `${command} ps -a --format json`, { echo: false })
    const rows = parsePs(stdout)
    const standings = waits.map(({ service, condition }) => {
      const row = rows.find(row => row.service === service)
      return { service, row, standing: row ? standingOf(row, condition) : 'waiting' }
    })
    const failed = standings.find(({ standing }) => standing === 'failed')
    if (failed?.row) throw await serviceFailure(context, command, routed, failed.row)
    if (standings.every(({ standing }) => standing === 'ready')) {
      add(`${names} ready.`, 'ok')
      return
    }
    if (Date.now() > latest) {
      const late = standings.filter(({ standing }) => standing === 'waiting').map(({ service }) => service)
      throw new StepError(
        `${late.join(', ')} ${late.length === 1 ? 'isn’t' : 'aren’t'} ready after 3 minutes.`,
        [
          'Its health check never passes (docker compose logs on the host shows why).',
          'It waits for something the test host doesn’t have.',
        ],
      )
    }
    await wait(pause, undefined, { signal }).catch(() => {
      throw new Canceled()
    })
  }
}

/** By what the new version asks of a service. */
export function standingOf(
  { state, health, exitCode }: ComposeRow,
  condition: string,
): 'ready' | 'waiting' | 'failed' {
  const stopped = state === 'exited' || state === 'dead'
  const mustRun = condition === 'service_healthy'
  if (health === 'unhealthy' || (stopped && (exitCode !== 0 || mustRun))) return 'failed'
  if (condition === 'service_completed_successfully') return stopped ? 'ready' : 'waiting'
  if (mustRun) return state === 'running' && (health === 'healthy' || !health) ? 'ready' : 'waiting'
  return state === 'running' || stopped ? 'ready' : 'waiting'
}

async function serviceFailure(
  context: StepContext,
  command: string,
  routed: string,
  { service, health, exitCode }: ComposeRow,
): Promise<StepError> {
  const logs = `${command} logs --no-color --no-log-prefix --tail 30 ${shellQuoted(service)} 2>&1`
  const { stdout } = await onHost(context, logs, { echo: false })
  for (const line of stdout.split('\n')) if (line.trim()) context.add(line, 'dim')
  const state = health === 'unhealthy' ? 'unhealthy' : `stopped (exit ${exitCode})`
  return new StepError(`${service} is ${state}, so ${routed} can’t start.`, [
    'A variable it needs isn’t set (environment setup → Variables).',
    'Its health check fails or it crashes: its last log lines are above.',
  ])
}
