/** Where the test deployment answers, which version does, and which one is on its way. */
import { ExternalLink, Globe } from 'lucide-react'
import type { DeployRoute } from '../../../../main/deploy/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { formatDate } from '../../../ui/format'
import { Icon, type KVItem, KVList } from '../../../ui/kit'
import styles from './rail.module.css'

type Environment = Stage08View['environment']

const ROWS: Record<DeployRoute, [host: string, container: string, proxy: string, dns: string]> = {
  docker: ['Host', 'Container', 'Proxy host', 'DNS'],
  vercel: ['Runs on', 'Deployment', 'Test address', 'DNS'],
  github_actions: ['Runs on', 'Workflow', 'Test address', 'DNS'],
}

export interface EnvironmentCardProps {
  env: Environment
  route: DeployRoute
}

export function EnvironmentCard({ env, route }: EnvironmentCardProps) {
  const { hostname, url, live, pending } = env
  const [host, container, proxy, dns] = ROWS[route]
  return (
    <section aria-label="Test environment" className={styles.environment}>
      <p className={styles.address}>
        <Icon icon={Globe} size={13} />
        {url ? (
          <a href={url} target="_blank" rel="noreferrer" title={`Open ${url}`}>
            <code>{hostname || url.replace(/^https?:\/\//, '')}</code>
            <Icon icon={ExternalLink} size={12} />
          </a>
        ) : (
          <code>{hostname || 'Not set up'}</code>
        )}
      </p>
      <dl className={styles.versions}>
        <div>
          <dt>Live version{live?.at && ` · ${formatDate(live.at)}`}</dt>
          <dd title={live?.version} data-none={!live || undefined}>
            {live?.version ?? 'none yet'}
          </dd>
        </div>
        <div>
          <dt>Pending version{pending && ` · ${pending.state}`}</dt>
          <dd
            title={pending?.version}
            data-tone={pending && pending.tone !== 'default' ? pending.tone : undefined}
            data-none={!pending || undefined}
          >
            {pending?.version ?? '—'}
          </dd>
        </div>
      </dl>
      <KVList
        items={[
          factOf(host, env.host === null ? null : { value: env.host, tone: 'default' }),
          factOf(container, env.container === null ? null : { value: env.container, tone: 'default' }),
          factOf(proxy, env.proxy),
          factOf(dns, env.dns),
        ]}
      />
    </section>
  )
}

const factOf = (key: string, fact: Environment['proxy']): KVItem => ({
  key,
  value: fact?.value ?? '—',
  mono: true,
  tone: fact && fact.tone !== 'default' ? fact.tone : undefined,
})
