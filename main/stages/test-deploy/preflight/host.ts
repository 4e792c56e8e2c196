// Whether the test host lets the application in, has Docker, and has a port for the new version.

import { HOST_ENGINE_IS_OFF, ssh, sshFailed, sshProblem } from '../../../connectors'
import { OS } from '../../../core/platform'
import { hostPortsCheck } from '../../../deploy/compose/host-ports'
import { buildsOnHost } from '../../../deploy/host/build-image'
import { portPair } from '../../../deploy/steps/names'
import type { StepContext } from '../../../deploy/steps/records'
import { tail } from '../../../deploy/steps/text'
import { blocked, type Checked, row } from './rows'

const ASK_MS = 30_000

export async function checkHost(context: StepContext): Promise<Checked> {
  const { host, plan, project, setup, env, signal } = context
  if (!host) {
    const problem = 'There’s no test host (Integrations → Docker → remote host).'
    return blocked('host', 'Add the test host in Integrations → Docker (remote host).', problem)
  }
  const question = `docker version --format '{{.Server.Version}}' 2>&1`
  const answer = await ssh(host, question, env, { timeoutMs: ASK_MS, signal })
  if (sshFailed(answer) || answer.timedOut) return blocked('host', sshProblem(answer, host).message)
  const said = tail(answer.stdout, 1)
  if (answer.code !== 0) {
    const isDockerDown = HOST_ENGINE_IS_OFF.test(answer.stdout)
    const state = isDockerDown ? 'responding' : 'usable'
    const why = said || `exit ${answer.code}`
    return { ...blocked('host', `Docker isn’t ${state} on ${plan.host}: ${why}`), isDockerDown }
  }
  const builds = buildsOnHost(context) ? 'builds there' : `builds on ${OS.thisDevice}`
  const chosen = setup?.ports?.map(port => port.host) ?? []
  const wanted = chosen.length ? chosen : portPair(project.id)
  const ports = await hostPortsCheck(host, wanted, project.id, chosen.length > 0, env, signal)
  return {
    rows: [row('host', 'ok', `${plan.host} · Docker ${said} · ${builds}`), ports],
    ...(ports.status === 'fail' && { problem: ports.detail }),
  }
}
