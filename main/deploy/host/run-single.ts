// Starts an application that is a single container.

import { hostLabel } from '../../connectors/ssh/host'
import { shellQuoted } from '../../core/process'
import { StepError, throwIfCanceled } from '../steps/errors'
import { containerLabels } from '../steps/names'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { type KeptVariables, keptVariables, newVariables, runArguments, throwIfNotWritten } from './given'
import { onHost, uncancelable } from './on-host'
import { dockerProblem } from './transfer-image'

const START_MS = 120_000

/** With `earlierVariables`, the container gets those of an earlier one, as they lie on the host, and not those of the setup. */
export async function runSingle(
  context: StepContext,
  hostPort: number,
  earlierVariables?: KeptVariables,
): Promise<void> {
  const { plan, setup, host, add } = context
  const { container } = plan
  const { ports = [], extraHosts = [], env = {} } = setup ?? {}
  const published = ports.length ? ports : [{ host: hostPort, container: plan.containerPort }]
  const variables = earlierVariables
    ? keptVariables(container, earlierVariables)
    : newVariables(container, env)
  const { prepare, args, stored } = await runArguments(context, variables)
  const command = [
    'docker run -d',
    `--name ${shellQuoted(container)}`,
    '--restart unless-stopped',
    ...published.map(port => `-p ${port.host}:${port.container}`),
    ...Object.entries(containerLabels(context, hostPort)).map(
      ([name, value]) => `--label ${shellQuoted(`${name}=${value}`)}`,
    ),
    ...args,
  ].join(' ')

  if (extraHosts.length) add(`extra_hosts ${extraHosts.join(', ')}.`)
  if (stored.length) add(`${stored.join(', ')} kept from version to version.`)
  if (host) add(`ssh ${hostLabel(host)} ${command}`, 'cmd')
  // The script goes through the input, since others on the host can read the command lines.
  const input = `${prepare}\n${command}\n`
  // A cancel doesn't cut this off: a container that comes up after the live version has been put back would take its port, or
  // work on unseen.
  const { code, stdout, stderr } = await onHost(uncancelable(context), 'sh -s', {
    echo: false,
    input,
    timeoutMs: START_MS,
  })
  throwIfCanceled(context.signal)

  throwIfNotWritten(context, { stdout, stderr })
  const count = Object.keys(env).length
  if (count && !earlierVariables) {
    add(`${count} variable${count === 1 ? '' : 's'} written to ~/.plovin/${container}.env (mode 600).`)
  }
  if (code === 0) return

  const output = `${stdout}\n${stderr}`
  for (const line of tail(output, 6).split('\n')) add(line, 'error')
  throw (
    portTaken(output, context) ??
    dockerProblem(output, context) ??
    new StepError(`docker run failed: ${tail(output, 1)}`)
  )
}

// ── Ports ────────────────────────────────────────────────────────────────────────────────────────────────────────

export class PortTaken extends StepError {}

/** Null: Docker's output doesn't say that something else has the port. */
export function portTaken(output: string, { plan }: StepContext): PortTaken | null {
  if (!/port is already allocated|address already in use/i.test(output)) return null
  const port = /:(\d+)(?: failed|: bind)/.exec(output)?.[1] ?? plan.hostPort
  return new PortTaken(`Port ${port} is taken on ${plan.host}.`, [
    `Something outside Plovin listens on ${port}: free it, or stop that container.`,
  ])
}
