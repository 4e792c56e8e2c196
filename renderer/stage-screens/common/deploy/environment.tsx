/** An environment at a glance: its address, the version that answers there and the one on its way, and those before. */
import { ExternalLink, Globe } from 'lucide-react'
import type { ReactNode } from 'react'
import { Icon, PaneSection } from '../../../ui/kit'
import styles from './environment.module.css'

interface Version {
  /** Null: there is none, which `none` says. */
  text: string | null
  /** Which version it is, as "Live" or "Next". */
  label: string
  tone?: 'accent' | 'warning' | 'danger'
  none: string
}

interface EnvironmentProps {
  label: string
  /** Null: there is nothing to open. */
  url: string | null
  /** The address as it is shown, or why there is none. */
  address: string
  versions: readonly [now: Version, next: Version]
  /** More facts under the versions. */
  children: ReactNode
}

export const Environment = ({ label, url, address, versions, children }: EnvironmentProps) => (
  <section aria-label={label} className={styles.environment}>
    <p className={styles.address}>
      <Icon icon={Globe} size={13} />
      {url ? (
        <a href={url} target="_blank" rel="noreferrer" title={`Open ${url}`}>
          <code>{address}</code>
          <Icon icon={ExternalLink} size={12} />
        </a>
      ) : (
        <code>{address}</code>
      )}
    </p>
    <dl className={styles.versions}>
      {versions.map(({ text, label: name, tone, none }) => (
        <div key={name}>
          <dt title={name}>{name}</dt>
          <dd title={text ?? undefined} data-tone={tone} data-none={text === null || undefined}>
            {text ?? none}
          </dd>
        </div>
      ))}
    </dl>
    {children}
  </section>
)

const STATES = {
  live: { name: 'Live', tone: 'success' },
  replaced: { name: 'Replaced', tone: undefined },
  failed: { name: 'Failed', tone: 'danger' },
  rolled_back: { name: 'Rolled back', tone: 'warning' },
  running: { name: 'Deploying', tone: 'accent' },
  interrupted: { name: 'Interrupted', tone: 'warning' },
  waiting: { name: 'Waiting', tone: undefined },
}

export interface PastDeployment {
  id: string
  version: string
  /** When it was deployed, and what for. */
  text: string
  state: keyof typeof STATES
}

interface HistoryProps {
  title: string
  /** Newest first. */
  deployments: readonly PastDeployment[]
  /** Said while there are no deployments. */
  none: string
}

export const History = ({ title, deployments, none }: HistoryProps) => (
  <PaneSection title={title}>
    {deployments.length ? (
      <ul className={styles.recent}>
        {deployments.map(({ id, version, text, state }) => (
          <li key={id} title={id}>
            <code>{version}</code>
            <span className={styles.when}>{text}</span>
            <span data-tone={STATES[state].tone} className={styles.state}>
              {STATES[state].name}
            </span>
          </li>
        ))}
      </ul>
    ) : (
      <p className={styles.none}>{none}</p>
    )}
  </PaneSection>
)
