/** The sections of a tool's drawer with what the workspace knows: its configuration, its latest calls and tests. */
import { Check, X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ConnectionCheck, IntegrationCall } from '../../../main/integrations/records'
import type { Loaded } from '../../ui/data'
import { formatWhen } from '../../ui/format'
import { cx, Icon, KVList, Loading } from '../../ui/kit'
import { type IntegrationRow, shortAgo } from '../catalog'
import styles from './drawer.module.css'

/** What the fields of a tool's configuration are called. One without a label is shown by its own name. */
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

const MAX_CALLS = 5

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.part}>
    <h3 className={styles.partTitle}>{title}</h3>
    {children}
  </section>
)

interface ConfigurationProps {
  row: IntegrationRow
  /** The program on this computer isn’t signed in any more, so the account in its configuration no longer holds. */
  signedOut: boolean
}

export function Configuration({ row: { config, tokenExpiry, status }, signedOut }: ConfigurationProps) {
  const items = Object.entries(config)
    .filter(([key]) => !(signedOut && key === 'auth'))
    .map(([key, value]) => ({ key: CONFIG_LABEL[key] ?? key, value, mono: true }))
  const expires = tokenExpiry && {
    key: 'Expires',
    value: formatWhen(tokenExpiry, { withYear: true }),
    tone: status === 'token_expiring' ? ('warning' as const) : undefined,
  }
  if (!items.length && !expires) return null

  return (
    <Section title="Configuration">
      <KVList items={expires ? [...items, expires] : items} />
    </Section>
  )
}

export function RecentCalls({ calls }: { calls: readonly IntegrationCall[] }) {
  if (!calls.length) return null
  return (
    <Section title="Recent calls">
      <ul className={styles.rows}>
        {calls.slice(0, MAX_CALLS).map(({ operation, ok, at }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two calls can be alike
          <ActivityRow key={index} ok={ok} text={CALL_LABEL[operation] ?? operation} at={at} />
        ))}
      </ul>
    </Section>
  )
}

export const Checks = ({ checks }: { checks: Loaded<ConnectionCheck[]> }) => (
  <Section title="Connection checks">
    <CheckList checks={checks} />
  </Section>
)

function CheckList({ checks: { data, loading, error } }: { checks: Loaded<ConnectionCheck[]> }) {
  if (loading) return <Loading>Loading…</Loading>
  if (error && !data) return <p className={styles.quiet}>{error}</p>
  if (!data?.length) return <p className={styles.quiet}>No checks recorded yet.</p>
  return (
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
  )
}

interface ActivityRowProps {
  ok: boolean
  text: string
  at: string
  /** Stands behind the time, as how long a test took. */
  meta?: string
  /** `text` is a sentence and no identifier. Its time is then shown as an age, as "5m ago". */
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
        <time dateTime={at} title={formatWhen(at, { withYear: true })}>
          {prose ? shortAgo(at) : formatWhen(at)}
        </time>
        {meta && <span>{meta}</span>}
      </span>
    </li>
  )
}
