// The fourth step of a release: makes the proxy lead to the new version, and checks whether it gets through to it.

import { setTimeout as wait } from 'node:timers/promises'
import { readProxyLogin } from '../../../../connectors'
import { OS } from '../../../../core/platform'
import { probeThroughProxy } from '../../../../deploy/checks/through-proxy'
import { mustBeFitToBeSeen } from '../../../../deploy/host/fit-to-be-seen'
import { configureProxy } from '../../../../deploy/publish/configure-proxy'
import { Canceled, StepError, throwIfCanceled } from '../../../../deploy/steps/errors'
import type { StepResult } from '../../../../deploy/steps/records'
import type { ReleaseContext } from '../records'

/**
 * Seconds between the two attempts to get through the proxy. Multiplied by `secondMs`, this is
 * 3000 ms normally and 30 ms with a `secondMs` of 10.
 */
const PAUSE_S = 3

export async function switchProxy(context: ReleaseContext, { secondMs = 1000 } = {}): Promise<StepResult> {
  // A rollback skips this: its version was live before, and people are in a hurry.
  if (context.mode !== 'rollback') await mustBeFitToBeSeen(context, secondMs)
  // The order matters: a version that isn't fit is refused above, while the proxy still leads to
  // the live one. If the route check below throws, the proxy has been changed already, and this
  // function doesn't change it back.
  const result = await configureProxy(context, { secondMs })
  await checkRoute(context, secondMs)
  const { previous } = context.plan
  return previous?.port ? { ...result, detail: `${result.detail} (was :${previous.port})` } : result
}

async function checkRoute(context: ReleaseContext, secondMs: number): Promise<void> {
  const { plan, signal, add } = context
  const login = await readProxyLogin()
  if (!login) return
  // Only the host name is taken from the login's address. Its port is dropped, so `url` means the
  // standard port for HTTP or HTTPS.
  const proxy = new URL(login.url).hostname
  const url = `${plan.tls ? 'https' : 'http'}://${proxy}/`
  // The proxy is asked directly, under the production name, because the step that takes care of
  // DNS comes later.
  const ask = () => probeThroughProxy(proxy, plan.hostname, { tls: Boolean(plan.tls), signal })
  const statusText = (status: number | null) => status ?? 'no answer in 15 s'

  let probe = await ask()
  if (probe.kind === 'blocked') {
    add(
      `GET ${url} as ${plan.hostname} → ${statusText(probe.status)}: asking again in ${PAUSE_S} s…`,
      'retry',
    )
    // An aborted wait rejects with Node's own AbortError. It becomes `Canceled`, which the steps
    // use for a cancel.
    await wait(PAUSE_S * secondMs, undefined, { signal }).catch(() => {
      throw new Canceled()
    })
    probe = await ask()
  }

  // A cancel may have ended the probe early. It has to be checked first, or the probe's result
  // could be reported as a broken route.
  throwIfCanceled(signal)
  if (probe.kind === 'reached') {
    // Any status shows that the route works, so an error of the product only warns: 404 is 'ok',
    // 500 is 'warn'.
    add(
      `GET ${url} as ${plan.hostname} → ${probe.status}: the proxy reaches the new container.`,
      probe.status < 500 ? 'ok' : 'warn',
    )
  } else if (probe.kind === 'unknown') {
    // This says something about the way from this device to the proxy, not from the proxy to the
    // container, so the release goes on.
    const where = `${OS.thisDevice} (${url}: ${probe.error})`
    add(`Couldn’t ask Nginx Proxy Manager from ${where}: the smoke test checks the route.`, 'warn')
  } else {
    throw unreachableError(context, probe.status)
  }
}

function unreachableError({ plan, entry, testPorts }: ReleaseContext, status: number | null): StepError {
  const { forwardHost, hostPort } = plan
  const { ports, autoHostPorts } = entry.config
  // With ports set, only the current one is named. Otherwise all automatic ones are: 8101 and 8102
  // give “8101 and 8102”.
  const portsToOpen = ports.length ? hostPort : autoHostPorts.join(' and ')
  const answer = status === null ? 'no answer through it in 15 s' : `it answers ${status}`
  const testPortsNote = testPorts.length ? ` (the test environment uses ${testPorts.join(', ')})` : ''
  return new StepError(
    `Nginx Proxy Manager can’t reach ${forwardHost}:${hostPort} (${answer}).`,
    [
      `Port ${hostPort} of ${forwardHost} isn’t open to the proxy (a firewall in front of the host, or the router’s port forwarding): open ${portsToOpen} there, or set Ports in the production setup to a host port the proxy reaches${testPortsNote}.`,
      `${forwardHost} is another machine where Nginx Proxy Manager runs (it resolves the name on its own).`,
    ],
    { toolId: 'nginx_proxy_manager' },
  )
}
