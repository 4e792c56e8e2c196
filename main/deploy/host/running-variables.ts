// The variables of the version that runs on a host, for a computer that hasn't set up the environment itself.

import { shellQuoted } from '../../core/process'
import { parseComposeEnv } from '../compose/variables'
import { StepError } from '../steps/errors'
import { tail } from '../steps/text'
import { type HostContext, listContainers } from './containers'
import { onHost } from './on-host'

/** Begins the line that names the container's Compose project. Without a name, the container wasn't started by Compose. */
const COMPOSE_PROJECT = 'compose-project='

/** Empty when nothing has been deployed there. Throws when the host can't tell. */
export async function runningVariables(context: HostContext): Promise<Record<string, string>> {
  const [newest] = (await listContainers(context)).toSorted(
    (one, other) => Number(other.running) - Number(one.running) || other.since.localeCompare(one.since),
  )
  if (!newest) return {}
  const file = `"$HOME"/.plovin/${shellQuoted(`${newest.name}.env`)}`
  const composeProject = `docker inspect --format '${COMPOSE_PROJECT}{{index .Config.Labels "com.docker.compose.project"}}' ${shellQuoted(newest.name)}`
  // Without variables there is no file.
  const script = `${composeProject} && { [ ! -e ${file} ] || cat ${file}; }`
  const { code, stdout, stderr } = await onHost(context, script, { echo: false, isPrivate: true })
  if (code !== 0) {
    throw new StepError(
      `The variables of ${newest.version} can’t be read on ${context.plan.host}: ${tail(stderr, 1)}`,
    )
  }
  // Compose's files of variables are written in another way than Docker's.
  const lines = stdout.split('\n')
  // A login may print lines of its own before.
  const start = lines.findIndex(line => line.startsWith(COMPOSE_PROJECT))
  const variables = lines.slice(start + 1)
  const isCompose = lines[start]?.trim() !== COMPOSE_PROJECT
  return isCompose ? parseComposeEnv(variables.join('\n')) : variablesIn(variables)
}

/** All variables of a container, also those of its image, whoever has started it. Empty when there is no such container. */
export async function containerVariables(
  context: Parameters<typeof onHost>[0],
  container: string,
): Promise<Record<string, string>> {
  const command = `docker inspect --format '{{json .Config.Env}}' ${shellQuoted(container)}`
  const { stdout } = await onHost(context, command, { echo: false, isPrivate: true })
  // A login may print lines of its own.
  const list = stdout.split('\n').find(line => /^\[.*\]\s*$/.test(line))
  return variablesIn(JSON.parse(list ?? '[]'))
}

/** The variables of a container, even if it is gone: the file that it was started with still lies on the host. */
export async function variablesOf(
  context: Parameters<typeof onHost>[0],
  container: string,
): Promise<Record<string, string>> {
  const fromContainer = await containerVariables(context, container)
  if (Object.keys(fromContainer).length) return fromContainer
  const file = `"$HOME"/.plovin/${shellQuoted(`${container}.env`)}`
  const { stdout } = await onHost(context, `cat ${file} 2>/dev/null`, { echo: false, isPrivate: true })
  return variablesIn(stdout.split('\n'))
}

/** Each line is "NAME=value". */
const variablesIn = (lines: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    lines.flatMap(line => {
      const equals = line.indexOf('=')
      return equals > 0 ? [[line.slice(0, equals), line.slice(equals + 1)]] : []
    }),
  )
