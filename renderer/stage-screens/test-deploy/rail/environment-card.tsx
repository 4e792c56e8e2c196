/** Where the test deployment answers, which version does, and which one is on its way. */
import type { DeployRoute } from '../../../../main/deploy/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { formatDate } from '../../../ui/format'
import { type KVItem, KVList } from '../../../ui/kit'
import { Environment } from '../../common/deploy/environment'

/**
 * Shows the test address, the live and pending versions and four facts about where the product
 * runs. The route only picks the row names from ROWS, while the values come from the environment,
 * so one card serves every route. Missing facts and versions become placeholder texts, which keeps
 * the rows in place before the first deployment.
 */
type TestEnvironment = Stage08View['environment']

/** What the four facts about the environment are called, by where the product runs. */
const ROWS: Record<DeployRoute, [host: string, container: string, proxy: string, dns: string]> = {
  docker: ['Host', 'Container', 'Proxy host', 'DNS'],
  vercel: ['Runs on', 'Deployment', 'Test address', 'DNS'],
  github_actions: ['Runs on', 'Workflow', 'Test address', 'DNS'],
}

interface EnvironmentCardProps {
  env: TestEnvironment
  route: DeployRoute
}

export function EnvironmentCard({ env, route }: EnvironmentCardProps) {
  // The hostname is preferred as the address; without one, the url is shown with its http or https
  // scheme cut off, and with neither the card says Not set up.
  const { hostname, url, live, pending } = env
  // Read by position, so each tuple in ROWS must keep the order host, container, proxy, DNS, or a
  // value lands under the wrong name.
  const [hostLabel, containerLabel, proxyLabel, dnsLabel] = ROWS[route]
  // Both suffixes bring their own separator and are empty when there is nothing to add, so the
  // label then stands alone.
  const liveSince = live?.at ? ` · ${formatDate(live.at)}` : ''
  const pendingState = pending ? ` · ${pending.state}` : ''
  return (
    <Environment
      label="Test environment"
      url={url}
      address={hostname || (url?.replace(/^https?:\/\//, '') ?? 'Not set up')}
      versions={[
        {
          text: live?.version ?? null,
          label: `Live version${liveSince}`,
          none: 'none yet',
        },
        {
          text: pending?.version ?? null,
          label: `Pending version${pendingState}`,
          tone: pending && pending.tone !== 'default' ? pending.tone : undefined,
          none: '—',
        },
      ]}
    >
      <KVList
        items={[
          factOf(hostLabel, env.host === null ? null : { value: env.host, tone: 'default' }),
          factOf(containerLabel, env.container === null ? null : { value: env.container, tone: 'default' }),
          factOf(proxyLabel, env.proxy),
          factOf(dnsLabel, env.dns),
        ]}
      />
    </Environment>
  )
}

/** Null is a fact that nobody knows yet, shown as “—”. */
const factOf = (key: string, fact: TestEnvironment['proxy']): KVItem => ({
  key,
  value: fact?.value ?? '—',
  mono: true,
  tone: fact && fact.tone !== 'default' ? fact.tone : undefined,
})
