// The variables of the version that runs on a host, for a computer that hasn't set up the environment itself.

import { shellQuoted } from '../../core/process'
import { parseComposeEnv } from '../compose/variables'
import { StepError } from '../steps/errors'
import { tail } from '../steps/text'
import { type HostContext, listContainers } from './containers'
import { onHost } from './on-host'

/** Empty when nothing has been deployed there. Throws when that can't be told. */
export async function runningVariables(context: HostContext): Promise<Record<string, string>> {
  const [newest] = (await listContainers(context)).toSorted(
    (one, other) => Number(other.running) - Number(one.running) || other.since.localeCompare(one.since),
  )
  if (!newest) return {}
  const file = `"$HOME"/.plovin/${shellQuoted(`${newest.name}.env`)}`
  const stack = `docker inspect --format '{{index .Config.Labels "com.docker.compose.project"}}' ${shellQuoted(newest.name)}`
  // Without variables there is no file.
  const script = `${stack} && { [ ! -e ${file} ] || cat ${file}; }`
  const { code, stdout, stderr } = await onHost(context, script, { echo: false, isPrivate: true })
  if (code !== 0) {
    throw new StepError(
      `The variables of ${newest.version} can’t be read on ${context.plan.host}: ${tail(stderr, 1)}`,
    )
  }
  const [project, ...lines] = stdout.split('\n')
  return project ? parseComposeEnv(lines.join('\n')) : variablesIn(lines)
}

/** Those that a container has, whoever has started it, with its image's. Empty when there is no such container. */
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

/** The same, also of one that is gone: what it was started with still lies there. */
export async function variablesOf(
  context: Parameters<typeof onHost>[0],
  container: string,
): Promise<Record<string, string>> {
  const there = await containerVariables(context, container)
  if (Object.keys(there).length) return there
  const file = `"$HOME"/.plovin/${shellQuoted(`${container}.env`)}`
  const { stdout } = await onHost(context, `cat ${file} 2>/dev/null`, { echo: false, isPrivate: true })
  return variablesIn(stdout.split('\n'))
}

const variablesIn = (lines: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    lines.flatMap(line => {
      const equals = line.indexOf('=')
      return equals > 0 ? [[line.slice(0, equals), line.slice(equals + 1)]] : []
    }),
  )
