// Starts what the compose file starts, as a deployment does: images that need each other run together, or not at all. It gets
// nothing of this computer beside the repository, and nothing of it stays.

import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { servicePorts, suggestedService } from '../../../../agents'
import { run } from '../../../../core/process'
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

const DOWN_MS = 60_000
const EXAMPLES = ['.env.example', '.env.sample', '.env.template']

/** A text: why it can't be started here. */
export async function tryCompose(
  context: CheckContext,
  docker: Docker,
  bin: string,
  file: string,
): Promise<TrialResult | string> {
  const name = `plovin-ci-${ciSlug(context)}-${Date.now().toString(36)}`
  return context.asMerged(folder =>
    inTemporaryFolder('compose', async own => {
      const place = async (title: string, text: string) => {
        await writeFile(join(own, title), text, { mode: 0o600 })
        return join(own, title)
      }
      const example = EXAMPLES.map(each => join(folder, each)).find(existsSync)
      const variables = [example ?? (await place('none.env', ''))]
      const { shellEnv, signal } = context
      const given = { variables, overrides: [] }
      const model = await resolveCompose(bin, folder, file, shellEnv, signal, given).catch(
        (error: Error) => error.message,
      )
      if (typeof model === 'string') return model
      const reason = Object.entries(model.services).flatMap(([service, each]) => {
        const power = powerOf(each, folder)
        return power ? `${service} asks for ${power}` : []
      })[0]
      if (reason) return reason
      const document = await place('compose.json', JSON.stringify(confined(model, context, example)))
      return start(context, docker, bin, { name, folder, document, model })
    }),
  )
}

/** What a check gives to nobody. The host of a deployment is its author's, this computer is whoever's runs the check. */
const POWERS = ['privileged', 'devices', 'cap_add', 'pid', 'ipc', 'network_mode', 'external_links'] as const

function powerOf(service: ServiceDefinition, folder: string): string | null {
  for (const key of POWERS) {
    const value = service[key]
    if (value && !(Array.isArray(value) && !value.length) && value !== 'none') return key
  }
  const outside = bindsOf(service).find(({ source = '' }) =>
    existsSync(source) ? realPathInside(folder, source) === null : pathInside(folder, source) === null,
  )
  return outside ? `${outside.source}, which isn’t in the repository` : null
}

const bindsOf = ({ volumes = [] }: ServiceDefinition): ComposeMount[] =>
  volumes.flatMap(mount => (typeof mount === 'object' && mount.type === 'bind' ? mount : []))

/** Under no name of its own, and reached from this computer alone. */
function confined(
  { services, volumes = {}, secrets, configs }: ComposeModel,
  { project }: Pick<CheckContext, 'project'>,
  example: string | undefined,
): object {
  const labels = { 'plovin.project': project.id, 'plovin.purpose': 'ci' }
  const own = Object.entries(services).map(([name, service]) => {
    const { container_name: _, networks: __, ...rest } = service
    const ports = servicePorts(service).map(target => ({ target, host_ip: '127.0.0.1', protocol: 'tcp' }))
    const env_file = service.env_file?.length && example ? [example] : []
    return [name, { ...rest, volumes: service.volumes?.map(keptWhole), env_file, ports, labels }]
  })
  return {
    services: Object.fromEntries(own),
    volumes: Object.fromEntries(Object.keys(volumes).map(name => [name, {}])),
    ...(secrets && { secrets }),
    ...(configs && { configs }),
  }
}

/** What a container writes there belongs to its user: nobody else could remove the copy of the repository. */
function keptWhole(mount: string | ComposeMount): string | ComposeMount {
  if (typeof mount !== 'object' || mount.type !== 'bind') return mount
  const { source = '', target } = mount
  return existsSync(source)
    ? ({ type: 'bind', source, target, read_only: true } as ComposeMount)
    : { type: 'volume', target }
}

interface Stack {
  name: string
  folder: string
  document: string
  model: ComposeModel
}

async function start(
  context: CheckContext,
  docker: Docker,
  bin: string,
  { name, folder, document, model }: Stack,
): Promise<TrialResult | string> {
  const { timeoutMs, progress, shellEnv } = context
  const compose = ['compose', '-p', name, '--project-directory', folder, '-f', document]
  const services = Object.entries(model.services).map(([service, each]) => ({
    name: service,
    image: each.image ?? null,
    build: Boolean(each.build),
    ports: servicePorts(each),
  }))
  const containerOf = (service: string) => `${name}-${service}-1`
  const trialOf = (service: string): Trial => ({ ...context, docker, name: containerOf(service) })
  for (const service of services) noteContainer(containerOf(service.name), bin)
  try {
    progress('starting')
    const up = await docker([...compose, 'up', '-d', '--build', '--quiet-pull'], { echo: true, timeoutMs })
    const output = `${up.stdout}\n${up.stderr}`
    if (up.code !== 0 && UNREACHABLE.test(output)) return 'an image that it needs can’t be had here'
    // That is told of each image by itself.
    if (up.code !== 0 && /failed to solve/.test(output)) return 'an image can’t be built'
    const ends = await Promise.all(
      services.map(async service => ({ ...service, end: await settled(trialOf(service.name)) })),
    )
    const fallen = ends.find(({ end }) => end)
    if (fallen?.end) {
      const summary = `${fallen.name} ${fallen.end}`
      // The service may need just the folders that it can't write into.
      if (bindsOf(model.services[fallen.name]!).length) {
        return `${summary} while it can’t write into the repository`
      }
      const snippet = await lastLines(trialOf(fallen.name), 12)
      return failedTrial('failed', summary, { snippet, fixHint: WHY })
    }
    if (up.code !== 0) {
      return failedTrial('failed', 'What the compose file starts didn’t start', { snippet: tail(output) })
    }
    const web = suggestedService(services)
    const tried = web && (await tryRunning(trialOf(web.name)))
    const all = services.map(service => service.name).join(', ')
    if (tried?.status !== 'passed') return tried ?? 'it has no services'
    return { ...tried, summary: `${all} run together; ${web?.name}: ${tried.summary}` }
  } finally {
    const options = { env: { ...shellEnv, DOCKER_CLI_HINTS: 'false' }, timeoutMs: DOWN_MS, windowsHide: true }
    await run(bin, [...compose, 'down', '-v', '--remove-orphans', '--rmi', 'local', '-t', '2'], options)
    for (const service of services) forgetContainer(containerOf(service.name))
  }
}

const WHY = 'Its last log lines are above: usually a missing environment variable or a crash at startup.'
const UNREACHABLE =
  /pull access denied|manifest unknown|TLS handshake|no such host|i\/o timeout|connection refused|toomanyrequests|failed to resolve/i

const SETTLES_MS = 60_000
const LOOK_EVERY_MS = 1000
const LOOKS = 8

/** One that waits for another may fall a few times before it stays. Null: it does, or has done its work; else what became of it. */
async function settled({ docker, name, signal }: Trial): Promise<string | null> {
  const format = '{{.State.Status}} {{.State.ExitCode}} {{.RestartCount}} {{.HostConfig.RestartPolicy.Name}}'
  const latest = Date.now() + SETTLES_MS
  let same = 0
  let before = ''
  let last = ''
  while (Date.now() < latest && !signal.aborted) {
    last = (await docker(['inspect', '--format', format, name])).stdout.trim()
    const [status, code, , policy] = last.split(' ')
    if (status === 'exited' && code === '0') return null
    if (status === 'exited' && (!policy || policy === 'no')) return `exited with code ${code}`
    same = status === 'running' && last === before ? same + 1 : 0
    if (same >= LOOKS) return null
    before = last
    await wait(LOOK_EVERY_MS, undefined, { signal }).catch(() => {})
  }
  if (signal.aborted) return null
  if (last) return 'doesn’t stay up'
  return 'didn’t start'
}
