/** What the workspace knows of a tool: its configuration, its latest calls, its latest tests. */
import { Check, X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ConnectionCheck, IntegrationCall } from '../../../main/integrations/records'
import type { Loaded } from '../../ui/data'
import { formatWhen } from '../../ui/format'
import { cx, Icon, KVList, Loading } from '../../ui/kit'
import { type IntegrationRow, shortAgo } from '../catalog'
import styles from './drawer.module.css'

const CONFIG_LABEL: Partial<Record<string, string>> = {
  platform: 'Platform',
  workspace: 'Workspace',
  channel: 'Channel',
  bot: 'Posts as',
  events: 'Events',
  instance: 'Instance',
  organization: 'Organization',
  server: 'Server',
  app: 'App',
  transport: 'Transport',
  url: 'Endpoint',
  tools: 'Tools',
  cli: 'CLI',
  version: 'Version',
  binary: 'Binary',
  installSource: 'Installed via',
  commands: 'Commands',
  agents: 'Installed in',
  auth: 'Signed in with',
  account: 'Account',
  provider: 'Provider',
  model: 'Model',
  role: 'Role',
  browser: 'Browser',
  engine: 'Engine',
  context: 'Context',
  buildx: 'Buildx',
  compose: 'Compose',
  remoteHost: 'Remote host',
  remoteAccess: 'Remote access',
  vaultAccess: 'Vault access',
  scopes: 'Scopes',
  repositories: 'Repositories',
  ci: 'CI',
  client: 'Client',
  servers: 'Servers',
}

const CALL_LABEL: Record<IntegrationCall['operation'], string> = {
  upsert: 'connect',
  patch: 'status.update',
  connection_check: 'connection.check',
  disconnect: 'disconnect',
}

const SHOWN_CALLS = 5

const Titled = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.part}>
    <h3 className={styles.partTitle}>{title}</h3>
    {children}
  </section>
)

interface ConfigurationProps {
  row: IntegrationRow
  /** The program on this computer isn’t signed in any more, whatever was noted when it was connected. */
  signedOut: boolean
}

export function Configuration({ row: { config, tokenExpiry, status }, signedOut }: ConfigurationProps) {
  const known = Object.entries(config).filter(([key]) => !(signedOut && key === 'auth'))
  const items = known.map(([key, value]) => ({
    key: CONFIG_LABEL[key] ?? key,
    value,
    mono: true,
  }))
  const expires = tokenExpiry && {
    key: 'Expires',
    value: formatWhen(tokenExpiry, true),
    tone: status === 'token_expiring' ? ('warning' as const) : undefined,
  }
  if (!items.length && !expires) return null
  return (
    <Titled title="Configuration">
      <KVList items={expires ? [...items, expires] : items} />
    </Titled>
  )
}

export function RecentCalls({ calls }: { calls: readonly IntegrationCall[] }) {
  if (!calls.length) return null
  return (
    <Titled title="Recent calls">
      <ul className={styles.rows}>
        {calls.slice(0, SHOWN_CALLS).map(({ operation, ok, at }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two calls can be alike
          <ActivityRow key={index} ok={ok} text={CALL_LABEL[operation] ?? operation} at={at} />
        ))}
      </ul>
    </Titled>
  )
}

export function Checks({ checks: { data, loading, error } }: { checks: Loaded<ConnectionCheck[]> }) {
  return (
    <Titled title="Connection checks">
      {loading ? (
        <Loading>Loading…</Loading>
      ) : error && !data ? (
        <p className={styles.quiet}>{error}</p>
      ) : data?.length ? (
        <ul className={styles.rows}>
          {data.map(({ id, ok, message, at, latencyMs }) => (
            <ActivityRow
              key={id}
              prose
              ok={ok}
              text={message || (ok ? 'Connection OK' : 'Connection failed')}
              at={at}
              meta={latencyMs === null ? undefined : `${latencyMs} ms`}
            />
          ))}
        </ul>
      ) : (
        <p className={styles.quiet}>No checks recorded yet.</p>
      )}
    </Titled>
  )
}

interface ActivityRowProps {
  ok: boolean
  text: string
  at: string
  meta?: string
  /** Sentences and ages, in place of identifiers and times. */
  prose?: boolean
}

function ActivityRow({ ok, text, at, meta, prose = false }: ActivityRowProps) {
  return (
    <li className={styles.activity}>
      <span role="img" aria-label={ok ? 'Passed' : 'Failed'} data-tone={ok ? 'success' : 'danger'}>
        <Icon icon={ok ? Check : X} size={13} className={styles.mark} />
      </span>
      <span className={cx(styles.what, !prose && styles.mono)}>{text}</span>
      <span className={styles.when}>
        <time dateTime={at} title={formatWhen(at, true)}>
          {prose ? shortAgo(at) : formatWhen(at)}
        </time>
        {meta && <span>{meta}</span>}
      </span>
    </li>
  )
}
