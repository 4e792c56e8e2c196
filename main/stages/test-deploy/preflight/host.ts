// Checks that the test host can be reached, has Docker, and has a free port for the new version.

import { HOST_ENGINE_IS_OFF, ssh, sshFailed, sshProblem } from '../../../connectors'
import { OS } from '../../../core/platform'
import { hostPortsCheck } from '../../../deploy/compose/host-ports'
import { buildsOnHost } from '../../../deploy/host/build-image'
import { portPair } from '../../../deploy/steps/names'
import type { StepContext } from '../../../deploy/steps/records'
import { tail } from '../../../deploy/steps/text'
import { type CheckResult, failedCheck, row } from './rows'

/**
 * Limits only the question for Docker's version: the check of the ports further down gets the
 * signal, but not this limit.
 */
const ASK_MS = 30_000

/**
 * Each step needs the one before: a host, a connection to it, a Docker that answers, and then the
 * ports. The first of them that fails answers alone, so one cause gives one row.
 */
export async function checkHost(context: StepContext): Promise<CheckResult> {
  const { host, plan, project, setup, env, signal } = context
  if (!host) {
    const problem = 'There’s no test host (Integrations → Docker → remote host).'
    return failedCheck('host', 'Add the test host in Integrations → Docker (remote host).', problem)
  }

  // `2>&1` puts Docker's complaint into `stdout`, the output that is read below. Without it, a
  // refusal would show as a bare exit code.
  const command = `docker version --format '{{.Server.Version}}' 2>&1`
  const answer = await ssh(host, command, env, { timeoutMs: ASK_MS, signal })
  // Comes before the look at the exit code, which isn't 0 either when ssh itself fails: a refused
  // connection with code 255 would otherwise be told as an unusable Docker.
  if (sshFailed(answer) || answer.timedOut) return failedCheck('host', sshProblem(answer, host).message)
  const dockerAnswer = tail(answer.stdout, 1)
  if (answer.code !== 0) {
    const isDockerDown = HOST_ENGINE_IS_OFF.test(answer.stdout)
    const state = isDockerDown ? 'responding' : 'usable'
    const why = dockerAnswer || `exit ${answer.code}`
    return { ...failedCheck('host', `Docker isn’t ${state} on ${plan.host}: ${why}`), isDockerDown }
  }

  const builds = buildsOnHost(context) ? 'builds there' : `builds on ${OS.thisDevice}`
  // An empty list counts as no choice, just as no setup does.
  const chosenPorts = setup?.ports?.map(port => port.host) ?? []
  // Where the user has chosen none, the project's versions change between two ports of its own.
  const hostPorts = chosenPorts.length ? chosenPorts : portPair(project.id)
  const askedPorts = { projectId: project.id, ports: hostPorts, areChosen: chosenPorts.length > 0 }
  const portsRow = await hostPortsCheck(host, askedPorts, env, signal)
  return {
    rows: [row('host', 'ok', `${plan.host} · Docker ${dockerAnswer} · ${builds}`), portsRow],
    ...(portsRow.status === 'fail' && { problem: portsRow.detail }),
  }
}
