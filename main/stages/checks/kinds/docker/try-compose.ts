// Starts all services of the compose file, as a deployment does, and looks whether they keep running. They get nothing of this computer but
// the repository, and everything is removed afterwards.

import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { servicePorts, suggestedService } from '../../../../agents'
import { type ChildRunResult, run } from '../../../../core/process'
import { inTemporaryFolder } from '../../../../core/temporary-folder'
import {
  type ComposeModel,
  type ComposeMount,
  resolveCompose,
  type ServiceDefinition,
} from '../../../../deploy/compose/model'
import { pathInside, realPathInside } from '../../../../deploy/compose/repository-files'
import type { CheckContext } from '../../definition'
import { tail } from '../../findings/words'
import { ciSlug, type Docker } from './engine'
import { forgetContainer, noteContainer } from './left-containers'
import { failedTrial, lastLines, type Trial, type TrialResult, tryRunning } from './try-container'

/** How long `docker compose down` may take. */
const DOWN_MS = 60_000
/** Files with example values for the variables that the product needs. */
const ENV_EXAMPLES = ['.env.example', '.env.sample', '.env.template']

/** Answers a text when the services can't be started here: the reason. */
export async function tryCompose(
  context: CheckContext,
  docker: Docker,
  bin: string,
  file: string,
): Promise<TrialResult | string> {
  const name = `plovin-ci-${ciSlug(context)}-${Date.now().toString(36)}`
  return context.asMerged(folder =>
    inTemporaryFolder('compose', async temporaryFolder => {
      const write = async (fileName: string, text: string) => {
        const path = join(temporaryFolder, fileName)
        await writeFile(path, text, { mode: 0o600 })
        return path
      }
      const exampleFile = ENV_EXAMPLES.map(fileName => join(folder, fileName)).find(existsSync)
      const settings = { variables: [exampleFile ?? (await write('none.env', ''))], overrides: [] }
      const { shellEnv, signal } = context
      const model = await resolveCompose(bin, folder, file, shellEnv, signal, settings).catch(
        (error: Error) => error.message,
      )
      if (typeof model === 'string') return model
      const refusal = whyRefused(model, folder)
      if (refusal) return refusal
      const document = await write('compose.json', JSON.stringify(confined(model, context, exampleFile)))
      return startStack(context, docker, bin, { name, folder, document, model })
    }),
  )
}

/**
 * Settings by which a container gets power over the computer that it runs on. On the host of a deployment that is its author's business, but
 * this computer belongs to whoever runs the check.
 */
const POWERS = ['privileged', 'devices', 'cap_add', 'pid', 'ipc', 'network_mode', 'external_links'] as const

/** The first service that asks for too much. Null: none does. */
function whyRefused({ services }: ComposeModel, folder: string): string | null {
  for (const [name, service] of Object.entries(services)) {
    const power = powerOf(service, folder)
    if (power) return `${name} asks for ${power}`
  }
  return null
}

function powerOf(service: ServiceDefinition, folder: string): string | null {
  for (const key of POWERS) {
    const value = service[key]
    const isEmptyList = Array.isArray(value) && !value.length
    if (value && !isEmptyList && value !== 'none') return key
  }
  const outside = bindsOf(service).find(({ source = '' }) =>
    existsSync(source) ? realPathInside(folder, source) === null : pathInside(folder, source) === null,
  )
  return outside ? `${outside.source}, which isn’t in the repository` : null
}

/** The folders and files of the computer that a service gets. */
const bindsOf = ({ volumes = [] }: ServiceDefinition): ComposeMount[] =>
  volumes.flatMap(mount => (typeof mount === 'object' && mount.type === 'bind' ? mount : []))

/**
 * The compose file for the check. Containers and networks get no names of their own, which others might have already, and ports are only
 * published to this computer.
 */
function confined(
  { services, volumes = {}, secrets, configs }: ComposeModel,
  { project }: Pick<CheckContext, 'project'>,
  example: string | undefined,
): object {
  const labels = { 'plovin.project': project.id, 'plovin.purpose': 'ci' }
  const confinedServices = Object.entries(services).map(([name, service]) => {
    const { container_name: _, networks: __, ...kept } = service
    const ports = servicePorts(service).map(target => ({ target, host_ip: '127.0.0.1', protocol: 'tcp' }))
    const env_file = service.env_file?.length && example ? [example] : []
    return [name, { ...kept, volumes: service.volumes?.map(readOnly), env_file, ports, labels }]
  })
  return {
    services: Object.fromEntries(confinedServices),
    volumes: Object.fromEntries(Object.keys(volumes).map(name => [name, {}])),
    ...(secrets && { secrets }),
    ...(configs && { configs }),
  }
}

/**
 * Lets a container only read the repository's files. What it wrote there would belong to the container's user, and the copy of the repository
 * couldn't be removed. Folders that don't exist become volumes, into which it can write.
 */
function readOnly(mount: string | ComposeMount): string | ComposeMount {
  if (typeof mount !== 'object' || mount.type !== 'bind') return mount
  const { source = '', target } = mount
  return existsSync(source)
    ? ({ type: 'bind', source, target, read_only: true } as ComposeMount)
    : { type: 'volume', target }
}

interface Stack {
  /** The name of the compose project. */
  name: string
  /** The copy of the repository. */
  folder: string
  /** The path of the confined compose file. */
  document: string
  model: ComposeModel
}

async function startStack(
  context: CheckContext,
  docker: Docker,
  bin: string,
  { name, folder, document, model }: Stack,
): Promise<TrialResult | string> {
  const { timeoutMs, progress, shellEnv } = context
  const compose = ['compose', '-p', name, '--project-directory', folder, '-f', document]
  const services = Object.keys(model.services)
  const containerOf = (service: string) => `${name}-${service}-1`
  const trialOf = (service: string): Trial => ({ ...context, docker, name: containerOf(service) })
  for (const service of services) noteContainer(containerOf(service), bin)
  try {
    progress('starting')
    const up = await docker([...compose, 'up', '-d', '--build', '--quiet-pull'], { echo: true, timeoutMs })
    return await judgeStack(up, model, trialOf)
  } finally {
    const options = { env: { ...shellEnv, DOCKER_CLI_HINTS: 'false' }, timeoutMs: DOWN_MS, windowsHide: true }
    await run(bin, [...compose, 'down', '-v', '--remove-orphans', '--rmi', 'local', '-t', '2'], options)
    for (const service of services) forgetContainer(containerOf(service))
  }
}

/** `up` is the result of `docker compose up`. */
async function judgeStack(
  up: ChildRunResult,
  { services }: ComposeModel,
  trialOf: (service: string) => Trial,
): Promise<TrialResult | string> {
  const hasFailed = up.code !== 0
  const output = `${up.stdout}\n${up.stderr}`
  if (hasFailed && UNREACHABLE_IMAGE.test(output)) return 'an image that it needs can’t be had here'
  // Each image is also built by itself, and that tells why it can't be.
  if (hasFailed && /failed to solve/.test(output)) return 'an image can’t be built'

  const names = Object.keys(services)
  const problems = await Promise.all(names.map(name => problemOf(trialOf(name))))
  const fallenIndex = problems.findIndex(problem => problem !== null)
  const fallenService = names[fallenIndex]
  if (fallenService !== undefined) {
    const summary = `${fallenService} ${problems[fallenIndex]}`
    if (bindsOf(services[fallenService]!).length) {
      // It may have needed to write into one of the folders that it can only read here.
      return `${summary} while it can’t write into the repository`
    }
    const snippet = await lastLines(trialOf(fallenService), 12)
    return failedTrial('failed', summary, { snippet, fixHint: CRASH_HINT })
  }
  if (hasFailed) {
    return failedTrial('failed', 'What the compose file starts didn’t start', { snippet: tail(output) })
  }

  const webService = suggestedService(
    Object.entries(services).map(([name, service]) => ({
      name,
      image: service.image ?? null,
      build: Boolean(service.build),
      ports: servicePorts(service),
    })),
  )
  if (!webService) return 'it has no services'
  const result = await tryRunning(trialOf(webService.name))
  if (result.status !== 'passed') return result
  return { ...result, summary: `${names.join(', ')} run together; ${webService.name}: ${result.summary}` }
}

const CRASH_HINT =
  'Its last log lines are above: usually a missing environment variable or a crash at startup.'
const UNREACHABLE_IMAGE =
  /pull access denied|manifest unknown|TLS handshake|no such host|i\/o timeout|connection refused|toomanyrequests|failed to resolve/i

/** How long a service may take until it stays up. */
const SETTLES_MS = 60_000
const LOOK_EVERY_MS = 1000
/** A service that was found running so many times in a row, without a restart, stays up. */
const LOOKS = 8

/**
 * Waits until the container stays up or has done its work. Answers what went wrong otherwise: "exited with code 1". A service that needs
 * another one may fall a few times before that is ready.
 */
async function problemOf({ docker, name, signal }: Trial): Promise<string | null> {
  const format = '{{.State.Status}} {{.State.ExitCode}} {{.RestartCount}} {{.HostConfig.RestartPolicy.Name}}'
  const deadline = Date.now() + SETTLES_MS
  let steadyLooks = 0
  let previousState = ''
  let state = ''
  while (Date.now() < deadline && !signal.aborted) {
    state = (await docker(['inspect', '--format', format, name])).stdout.trim()
    const [status, code, , restartPolicy] = state.split(' ')
    if (status === 'exited' && code === '0') return null
    if (status === 'exited' && (!restartPolicy || restartPolicy === 'no')) return `exited with code ${code}`
    steadyLooks = status === 'running' && state === previousState ? steadyLooks + 1 : 0
    if (steadyLooks >= LOOKS) return null
    previousState = state
    await wait(LOOK_EVERY_MS, undefined, { signal }).catch(() => {})
  }
  if (signal.aborted) return null
  return state ? 'doesn’t stay up' : 'didn’t start'
}
