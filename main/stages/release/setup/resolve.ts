// Completes the setup of production. What it doesn't say itself comes from the test environment's setup, or from the tools.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { VERCEL_CNAME } from '../../../core/bridge/test-deploy'
import type { DeployRoute } from '../../../deploy/records'
import { releasedPart } from '../../common/deploying/setup/fields'
import type { ProductionConfig, ProductionSetup } from '../records'

export interface Fallbacks {
  /** The name or address under which this computer reaches Nginx Proxy Manager. */
  proxyHost: string | null
  dockerHost: string | null
  autoHostPorts: [number, number]
}

const DEFAULT_PORT = 3000

type Target = Pick<ProductionConfig, 'dnsTarget' | 'dnsTargetFrom' | 'defaultDnsTarget'>

/** Null: production has no address yet, or nobody can tell where its DNS record should point. */
export function resolveConfig(
  setup: ProductionSetup | null,
  test: DeploySetup | null,
  fallbacks: Fallbacks,
  route: DeployRoute,
): ProductionConfig | null {
  const target = setup?.hostname ? targetOf(setup, test, fallbacks, route) : null
  if (!setup || !target) return null
  const isDocker = route === 'docker'
  const defaultPort = setup.containerPort || test?.containerPort || DEFAULT_PORT
  // Setups of earlier versions have 0 where the port is meant that the application listens on.
  const ports = setup.ports.map(({ container, host }) => ({ container: container || defaultPort, host }))
  const smokePaths = [setup.smokePaths, test?.smokePaths ?? []].find(({ length }) => length) ?? ['/']
  return {
    ...releasedPart(test ?? {}),
    hostname: setup.hostname,
    ...target,
    proxied: isDocker && (setup.proxied ?? test?.proxied ?? false),
    smokePaths: [...smokePaths],
    migrationCommand: isDocker ? setup.migrationCommand : null,
    extraHosts: isDocker ? [...setup.extraHosts] : [],
    containerPort: ports[0]?.container ?? defaultPort,
    ports,
    autoHostPorts: fallbacks.autoHostPorts,
  }
}

/** Decides where the DNS record of production points. */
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
    // Only the workflow knows where it publishes the product. Until it has told that, this word stands for the place.
    const target = test?.dnsTarget || 'github-actions'
    const dnsTargetFrom = setup.dnsTarget ? 'setup' : 'route'
    return { dnsTarget: setup.dnsTarget ?? target, dnsTargetFrom, defaultDnsTarget: target }
  }
  const candidates = [
    ['test', test?.dnsTarget],
    ['proxy', proxyHost],
    ['host', dockerHost],
  ] as const
  // The first that is known counts.
  const [from, target = null] = candidates.find(([, value]) => value) ?? []
  if (setup.dnsTarget) return { dnsTarget: setup.dnsTarget, dnsTargetFrom: 'setup', defaultDnsTarget: target }
  return from && target ? { dnsTarget: target, dnsTargetFrom: from, defaultDnsTarget: target } : null
}
