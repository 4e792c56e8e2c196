/** Where the test deployment answers, which version does, and which one is on its way. */
import type { DeployRoute } from '../../../../main/deploy/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { formatDate } from '../../../ui/format'
import { type KVItem, KVList } from '../../../ui/kit'
import { Environment } from '../../common/deploy/environment'

type TestEnvironment = Stage08View['environment']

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
  const { hostname, url, live, pending } = env
  const [host, container, proxy, dns] = ROWS[route]
  return (
    <Environment
      label="Test environment"
      url={url}
      address={hostname || (url?.replace(/^https?:\/\//, '') ?? 'Not set up')}
      versions={[
        {
          text: live?.version ?? null,
          label: `Live version${live?.at ? ` · ${formatDate(live.at)}` : ''}`,
          none: 'none yet',
        },
        {
          text: pending?.version ?? null,
          label: `Pending version${pending ? ` · ${pending.state}` : ''}`,
          tone: pending && pending.tone !== 'default' ? pending.tone : undefined,
          none: '—',
        },
      ]}
    >
      <KVList
        items={[
          factOf(host, env.host === null ? null : { value: env.host, tone: 'default' }),
          factOf(container, env.container === null ? null : { value: env.container, tone: 'default' }),
          factOf(proxy, env.proxy),
          factOf(dns, env.dns),
        ]}
      />
    </Environment>
  )
}

const factOf = (key: string, fact: TestEnvironment['proxy']): KVItem => ({
  key,
  value: fact?.value ?? '—',
  mono: true,
  tone: fact && fact.tone !== 'default' ? fact.tone : undefined,
})
