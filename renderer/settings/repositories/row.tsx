/** A provider in the list: its state, its buttons, and below them the panels that the user has opened. */
import { CircleDashed, Clock, Plug, TriangleAlert } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import { Button, cx, Icon, type KitIcon, StatusPill, type StatusTone } from '../../ui/kit'
import styles from './repositories.module.css'

const PILL = {
  attention: { tone: 'warning', icon: TriangleAlert, label: 'Needs attention' },
  unverified: { tone: 'neutral', icon: CircleDashed, label: 'Not verified' },
  soon: { tone: 'neutral', icon: Clock, label: 'Coming soon' },
} satisfies Record<string, { tone: StatusTone; icon: KitIcon; label: string }>

export interface RowProps {
  icon: KitIcon
  name: string
  pill: keyof typeof PILL | ReactElement
  /** What the provider is, or who is signed in there: "Signed in as @ana" */
  line: ReactNode
  /** Smaller, below that line: what the user can reach there, or what is wrong. */
  meta?: ReactNode
  metaTone?: 'muted' | 'warning'
  actions?: ReactNode
  /** Whether the provider is connected and works. */
  active?: boolean
  /** The open panels. */
  children?: ReactNode
}

export function Row({ icon, name, pill, line, meta, metaTone, actions, active, children }: RowProps) {
  return (
    <li aria-label={name} className={styles.row}>
      <div className={styles.provider}>
        <span className={cx(styles.icon, active && styles.active)}>
          <Icon icon={icon} size={18} />
        </span>
        <div className={styles.beside}>
          <div className={styles.words}>
            <div className={styles.head}>
              <strong className={styles.name}>{name}</strong>
              <ProviderPill pill={pill} />
            </div>
            <p className={styles.line}>{line}</p>
            {meta && (
              <p data-tone={metaTone ?? 'muted'} className={styles.meta}>
                {meta}
              </p>
            )}
          </div>
          {actions && <div className={styles.actions}>{actions}</div>}
        </div>
      </div>
      {children && <div className={styles.panels}>{children}</div>}
    </li>
  )
}

export const ProviderPill = ({ pill }: Pick<RowProps, 'pill'>) =>
  typeof pill === 'string' ? <StatusPill {...PILL[pill]} /> : pill

export const ConnectSoon = () => (
  <Button size="sm" icon={Plug} disabled title="Coming soon">
    Connect
  </Button>
)
