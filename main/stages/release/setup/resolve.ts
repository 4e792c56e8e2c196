// The setup of production together with the test environment's, from which it takes what it doesn't decide itself.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { VERCEL_CNAME } from '../../../core/bridge/test-deploy'
import type { DeployRoute } from '../../../deploy/records'
import { releasedPart } from '../../common/deploying/setup/fields'
import type { ProductionConfig, ProductionSetup } from '../records'

export interface Fallbacks {
  /** Nginx Proxy Manager's host, as this computer reaches it. */
  proxyHost: string | null
  dockerHost: string | null
  autoHostPorts: [number, number]
}

const DEFAULT_PORT = 3000

type Target = Pick<ProductionConfig, 'dnsTarget' | 'dnsTargetFrom' | 'defaultDnsTarget'>

/** Null: production has no address yet, or nobody can tell where its name should lead. */
export function resolveConfig(
  setup: ProductionSetup | null,
  test: DeploySetup | null,
  fallbacks: Fallbacks,
  route: DeployRoute,
): ProductionConfig | null {
  const target = setup?.hostname ? targetOf(setup, test, fallbacks, route) : null
  if (!setup || !target) return null
  const isDocker = route === 'docker'
  const otherwise = setup.containerPort || test?.containerPort || DEFAULT_PORT
  const ports = setup.ports.map(({ container, host }) => ({ container: container || otherwise, host }))
  const smokePaths = [setup.smokePaths, test?.smokePaths ?? []].find(({ length }) => length) ?? ['/']
  return {
    ...releasedPart(test ?? {}),
    hostname: setup.hostname,
    ...target,
    proxied: isDocker && (setup.proxied ?? test?.proxied ?? false),
    smokePaths: [...smokePaths],
    migrationCommand: isDocker ? setup.migrationCommand : null,
    extraHosts: isDocker ? [...setup.extraHosts] : [],
    containerPort: ports[0]?.container ?? otherwise,
    ports,
    autoHostPorts: fallbacks.autoHostPorts,
  }
}

function targetOf(
  setup: ProductionSetup,
  test: DeploySetup | null,
  { proxyHost, dockerHost }: Fallbacks,
  route: DeployRoute,
): Target | null {
  if (route === 'vercel') {
    return { dnsTarget: VERCEL_CNAME, dnsTargetFrom: 'route', defaultDnsTarget: VERCEL_CNAME }
  }
  if (route === 'github_actions') {
    const target = test?.dnsTarget || 'github-actions'
    const dnsTargetFrom = setup.dnsTarget ? 'setup' : 'route'
    return { dnsTarget: setup.dnsTarget ?? target, dnsTargetFrom, defaultDnsTarget: target }
  }
  const candidates = [
    ['test', test?.dnsTarget],
    ['proxy', proxyHost],
    ['host', dockerHost],
  ] as const
  const [from, target = null] = candidates.find(([, value]) => value) ?? []
  if (setup.dnsTarget) return { dnsTarget: setup.dnsTarget, dnsTargetFrom: 'setup', defaultDnsTarget: target }
  return from && target ? { dnsTarget: target, dnsTargetFrom: from, defaultDnsTarget: target } : null
}
