// Waits for the services that a new version needs.

import { setTimeout as wait } from 'node:timers/promises'
import { shellQuoted } from '../../core/process'
import type { HostCompose } from '../compose/host-records'
import { type ComposeRow, parsePs } from '../compose/ps'
import { Canceled, StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'

/** The failure's message names this time, too. */
const STACK_WAIT_MS = 180_000

/**
 * Waits until the services that the new version needs work as it asks for. `command` is the beginning of a Compose command for
 * these services, and `routed` the new version's own service.
 */
export async function waitForStack(
  context: StepContext,
  command: string,
  routed: string,
  waits: HostCompose['waits'],
): Promise<void> {
  if (!waits.length) return
  const { signal, activity, add } = context
  const names = waits.map(({ service }) => service).join(', ')
  activity(`Waiting for ${names}…`)
  const deadline = Date.now() + STACK_WAIT_MS

  for (let pause = 300; ; pause = Math.min(pause * 1.5, 3000)) {
    const { stdout } = await onHost(context, `${command} ps -a --format json`, { echo: false })
    const rows = parsePs(stdout)
    // A service that Compose doesn't list yet is still to come.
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

    if (Date.now() > deadline) {
      const lateServices = standings
        .filter(({ standing }) => standing === 'waiting')
        .map(({ service }) => service)
      throw new StepError(
        `${lateServices.join(', ')} ${lateServices.length === 1 ? 'isn’t' : 'aren’t'} ready after 3 minutes.`,
        [
          'Its health check never passes (docker compose logs on the host shows why).',
          'It waits for something the test host doesn’t have.',
        ],
        { toolId: null },
      )
    }
    await wait(pause, undefined, { signal }).catch(() => {
      throw new Canceled()
    })
  }
}

/**
 * Whether a service is as the new version's compose file asks for: `condition` is "service_healthy" or the like. When it is empty,
 * nothing is asked for, and only a crash or a bad health check counts as a failure.
 */
function standingOf(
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
  row: ComposeRow,
): Promise<StepError> {
  await showLog(context, command, row)
  return new StepError(
    `${row.service} is ${failureOf(row)}, so ${routed} can’t start.`,
    [
      'A variable it needs isn’t set (environment setup → Variables).',
      'Its health check fails or it crashes: its last log lines tell why.',
    ],
    { toolId: null, ...(row.health === 'unhealthy' && { code: 'silent' }) },
  )
}

const failureOf = ({ state, health, exitCode }: ComposeRow): string => {
  if (health === 'unhealthy') return health
  return state === 'restarting' ? 'restarting over and over' : `stopped (exit ${exitCode})`
}

/** Shows the service's last lines in the step's log. */
async function showLog(context: StepContext, command: string, { service }: ComposeRow): Promise<void> {
  const logs = `${command} logs --no-color --no-log-prefix --tail 30 ${shellQuoted(service)} 2>&1`
  const { stdout } = await onHost(context, logs, { echo: false, isPrivate: true })
  for (const line of stdout.split('\n')) {
    if (line.trim()) context.add(line, 'dim')
  }
}

/** Services that have failed, but that the new version can start without, such as workers: "worker stopped (exit 1)" */
export async function failedServices(
  context: StepContext,
  command: string,
  services: readonly string[],
): Promise<string[]> {
  const { stdout } = await onHost(context, `${command} ps -a --format json`, { echo: false })
  const failed = parsePs(stdout).filter(
    row => services.includes(row.service) && (row.state === 'restarting' || standingOf(row, '') === 'failed'),
  )
  for (const row of failed) {
    await showLog(context, command, row)
    context.add(`${row.service} is ${failureOf(row)}: the new version runs without it.`, 'warn')
  }
  return failed.map(row => `${row.service} ${failureOf(row)}`)
}
