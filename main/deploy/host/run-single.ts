// Starts an application that is a single container.

import { hostLabel } from '../../connectors/ssh/host'
import { shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import { containerLabels } from '../steps/names'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { onHost } from './on-host'
import { imageToRun } from './passed'
import { storedData } from './stored-data'
import { dockerProblem } from './transfer-image'

const START_MS = 120_000
const NOT_WRITTEN = '#not written'
const GONE = '#gone'

/** `kept`: those of an earlier container are taken, as they lie on the host. */
export async function runSingle(context: StepContext, hostPort: number, kept?: Kept): Promise<void> {
  const { plan, setup, host, add } = context
  const { container } = plan
  const { ports = [], extraHosts = [], env = {} } = setup ?? {}
  const published = ports.length ? ports : [{ host: hostPort, container: plan.containerPort }]
  const { files, args } = kept ? keptVariables(container, kept) : variables(container, env)
  const stored = await storedData(context)
  const command = [
    ...['docker run -d', `--name ${shellQuoted(container)}`, '--restart unless-stopped'],
    // What was built here is in no registry: whatever has its name there is a stranger's.
    '--pull=never',
    ...published.map(port => `-p ${port.host}:${port.container}`),
    ...extraHosts.map(entry => `--add-host ${shellQuoted(entry)}`),
    ...Object.entries(containerLabels(context, hostPort)).map(
      ([name, value]) => `--label ${shellQuoted(`${name}=${value}`)}`,
    ),
    ...stored.args,
    ...args,
    shellQuoted(imageToRun(context)),
  ].join(' ')
  if (extraHosts.length) add(`extra_hosts ${extraHosts.join(', ')}.`)
  const paths = stored.volumes.map(({ path }) => path)
  if (paths.length) add(`${paths.join(', ')} kept from version to version.`)
  if (host) add(`ssh ${hostLabel(host)} ${command}`, 'cmd')
  // As input: others on the host can read the command lines.
  const input = `${files}\n${stored.prepare}\n${command}\n`
  const { code, stdout, stderr } = await onHost(context, 'sh -s', { echo: false, input, timeoutMs: START_MS })
  const said = `${stdout}\n${stderr}`.replace(/^See 'docker run --help'.*$/m, '')
  throwIfNotWritten(context, { stdout, stderr })
  const count = Object.keys(env).length
  if (count && !kept) {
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

// ── Variables ────────────────────────────────────────────────────────────────────────────────────────────────────

export interface Kept {
  /** The container that they were written for. */
  container: string
  /** It had some: without them, another one must not start. */
  isNeeded: boolean
}

interface Variables {
  /** Shell commands that come before the container's. */
  files: string
  args: string[]
}

const fileOf = (container: string) => `"$HOME"/.plovin/${shellQuoted(`${container}.env`)}`
/** A file has one line for each, so those with several lines go through the environment of the command. */
const longFileOf = (container: string) => `"$HOME"/.plovin/${shellQuoted(`${container}.env.sh`)}`

/** They stay on the host, for the day that the container is to be made anew. */
export function variables(container: string, env: Readonly<Record<string, string>>): Variables {
  const all = Object.entries(env)
  const isLong = ([, value]: [string, string]) => /[\r\n]/.test(value)
  const long = all.filter(isLong)
  const lines = all.filter(one => !isLong(one)).map(([name, value]) => `${name}=${value}\n`)
  const exports = long.map(([name, value]) => `export ${shellQuoted(name)}=${shellQuoted(value)}\n`)
  const names = `long=${shellQuoted(long.map(([name]) => `-e ${name}`).join(' '))}\n`
  const [file, longFile] = [fileOf(container), longFileOf(container)]
  const writes = [
    ...['mkdir -p "$HOME/.plovin"', 'chmod 700 "$HOME/.plovin"', 'umask 077', `rm -f ${file} ${longFile}`],
    `printf %s ${shellQuoted(lines.join(''))} >${file}`,
    ...(long.length ? [`printf %s ${shellQuoted(exports.join('') + names)} >${longFile}`] : []),
  ]
  return {
    files: all.length
      ? `{ ${writes.join(' && ')}; } || { echo '${NOT_WRITTEN}'; exit 1; }${long.length ? `\n. ${longFile}` : ''}`
      : `rm -f ${file} ${longFile}`,
    args: all.length ? [`--env-file ${file}`, ...(long.length ? ['$long'] : [])] : [],
  }
}

function keptVariables(container: string, { container: from, isNeeded }: Kept): Variables {
  const [file, longFile] = [fileOf(container), longFileOf(container)]
  const copies =
    container === from
      ? []
      : [
          `[ ! -e ${fileOf(from)} ] || cp -p ${fileOf(from)} ${file}`,
          `[ ! -e ${longFileOf(from)} ] || cp -p ${longFileOf(from)} ${longFile}`,
        ]
  const must = isNeeded ? [`[ -e ${file} ] || { echo '${GONE}'; exit 1; }`] : []
  const read = [`[ ! -e ${longFile} ] || . ${longFile}`, `[ ! -e ${file} ] || set -- --env-file ${file}`]
  return { files: [...copies, ...must, ...read].join('\n'), args: ['"$@"', '$long'] }
}

export function throwIfNotWritten(
  { plan }: Pick<StepContext, 'plan'>,
  { stdout, stderr }: { stdout: string; stderr: string },
): void {
  if (stdout.startsWith(NOT_WRITTEN))
    throw new StepError(`Couldn’t write the container’s variables on ${plan.host}: ${tail(stderr, 1)}`)
  if (stdout.startsWith(GONE))
    throw new StepError(`The variables of ${plan.version} are gone from ${plan.host}: it can’t be started.`, [
      'Its container and its file in ~/.plovin were removed there: release the version anew.',
    ])
}

// ── Ports ────────────────────────────────────────────────────────────────────────────────────────────────────────

export class PortTaken extends StepError {}

/** What Docker says when something else has the port. */
export function portTaken(said: string, { plan }: StepContext): PortTaken | null {
  if (!/port is already allocated|address already in use/i.test(said)) return null
  const port = /:(\d+)(?: failed|: bind)/.exec(said)?.[1] ?? plan.hostPort
  return new PortTaken(`Port ${port} is taken on ${plan.host}.`, [
    `Something outside Plovin listens on ${port}: free it, or stop that container.`,
  ])
}
