// Starts an application that is a single container.

import { hostLabel } from '../../connectors/ssh/host'
import { shellQuoted } from '../../core/process'
import { StepError, throwIfCanceled } from '../steps/errors'
import { containerLabels } from '../steps/names'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { givenTo, type Kept, keptVariables, throwIfNotWritten, variables } from './given'
import { onHost, toItsEnd } from './on-host'
import { dockerProblem } from './transfer-image'

const START_MS = 120_000

/** `kept`: those of an earlier container are taken, as they lie on the host. */
export async function runSingle(context: StepContext, hostPort: number, kept?: Kept): Promise<void> {
  const { plan, setup, host, add } = context
  const { container } = plan
  const { ports = [], extraHosts = [], env = {} } = setup ?? {}
  const published = ports.length ? ports : [{ host: hostPort, container: plan.containerPort }]
  const given = await givenTo(context, kept ? keptVariables(container, kept) : variables(container, env))
  const command = [
    'docker run -d',
    `--name ${shellQuoted(container)}`,
    '--restart unless-stopped',
    ...published.map(port => `-p ${port.host}:${port.container}`),
    ...Object.entries(containerLabels(context, hostPort)).map(
      ([name, value]) => `--label ${shellQuoted(`${name}=${value}`)}`,
    ),
    ...given.args,
  ].join(' ')
  if (extraHosts.length) add(`extra_hosts ${extraHosts.join(', ')}.`)
  if (given.stored.length) add(`${given.stored.join(', ')} kept from version to version.`)
  if (host) add(`ssh ${hostLabel(host)} ${command}`, 'cmd')
  // As input: others on the host can read the command lines.
  const input = `${given.prepare}\n${command}\n`
  // Coming up after a cancel has put the live version back, it would take its port, or work on unseen.
  const { code, stdout, stderr } = await onHost(toItsEnd(context), 'sh -s', {
    echo: false,
    input,
    timeoutMs: START_MS,
  })
  throwIfCanceled(context.signal)
  const said = `${stdout}\n${stderr}`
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
