// Starts an application that is a single container.

import { hostLabel } from '../../connectors/ssh/host'
import { shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import { containerLabels } from '../steps/names'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { onHost } from './on-host'
import { dockerProblem } from './transfer-image'

const START_MS = 120_000
const NOT_WRITTEN = '#not written'

export async function runSingle(context: StepContext, hostPort: number): Promise<void> {
  const { plan, setup, host, add } = context
  const { container, image } = plan
  const { ports = [], extraHosts = [], env = {} } = setup ?? {}
  const published = ports.length ? ports : [{ host: hostPort, container: plan.containerPort }]
  const { files, exports, args } = variables(container, Object.entries(env))
  const command = [
    ...['docker run -d', `--name ${shellQuoted(container)}`, '--restart unless-stopped'],
    // What was built here is in no registry: whatever has its name there is a stranger's.
    '--pull=never',
    ...published.map(port => `-p ${port.host}:${port.container}`),
    ...extraHosts.map(entry => `--add-host ${shellQuoted(entry)}`),
    ...Object.entries(containerLabels(context, hostPort)).map(
      ([name, value]) => `--label ${shellQuoted(`${name}=${value}`)}`,
    ),
    ...args,
    shellQuoted(image),
  ].join(' ')
  if (extraHosts.length) add(`extra_hosts ${extraHosts.join(', ')}.`)
  if (host) add(`ssh ${hostLabel(host)} ${command}`, 'cmd')
  // As input: others on the host can read the command lines.
  const input = `${files}\n${exports}\n${command}\n`
  const { code, stdout, stderr } = await onHost(context, 'sh -s', { echo: false, input, timeoutMs: START_MS })
  const said = `${stdout}\n${stderr}`.replace(/^See 'docker run --help'.*$/m, '')
  if (stdout.startsWith(NOT_WRITTEN)) {
    throw new StepError(`Couldn’t write the container’s variables on ${plan.host}: ${tail(stderr, 1)}`)
  }
  const count = Object.keys(env).length
  if (count) {
    add(`${count} variable${count === 1 ? '' : 's'} written to ~/.plovin/${container}.env (mode 600).`)
  }
  if (code === 0) return
  for (const line of tail(said, 6).split('\n')) add(line, 'error')
  throw (
    portTaken(said, context) ??
    dockerProblem(said, context) ??
    new StepError(`docker run failed: ${tail(said, 1)}`)
  )
}

/** A file has one line for each, so those with several lines go through the environment of the command. */
function variables(container: string, all: [name: string, value: string][]) {
  const file = `"$HOME"/.plovin/${shellQuoted(`${container}.env`)}`
  const isLong = ([, value]: [string, string]) => /[\r\n]/.test(value)
  const long = all.filter(isLong)
  const lines = all.filter(one => !isLong(one)).map(([name, value]) => `${name}=${value}\n`)
  const write = `mkdir -p "$HOME/.plovin" && chmod 700 "$HOME/.plovin" && umask 077 && printf %s ${shellQuoted(lines.join(''))} >${file}`
  return {
    files: all.length ? `{ ${write}; } || { echo '${NOT_WRITTEN}'; exit 1; }` : '',
    exports: long.map(([name, value]) => `export ${shellQuoted(name)}=${shellQuoted(value)}`).join('\n'),
    args: all.length ? [`--env-file ${file}`, ...long.map(([name]) => `-e ${shellQuoted(name)}`)] : [],
  }
}

export class PortTaken extends StepError {}

/** What Docker says when something else has the port. */
export function portTaken(said: string, { plan }: StepContext): PortTaken | null {
  if (!/port is already allocated|address already in use/i.test(said)) return null
  const port = /:(\d+)(?: failed|: bind)/.exec(said)?.[1] ?? plan.hostPort
  return new PortTaken(`Port ${port} is taken on ${plan.host}.`, [
    `Something outside Plovin listens on ${port}: free it, or stop that container.`,
  ])
}
