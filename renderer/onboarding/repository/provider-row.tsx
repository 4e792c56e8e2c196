/** A place that repositories come from, in one short row: what it is, how it stands, and the next thing to do there. */
import type { ReactNode } from 'react'
import { ProviderPill, type RowProps } from '../../settings/repositories/row'
import { Button, cx, Icon, type KitIcon } from '../../ui/kit'
import styles from './repository.module.css'

interface ProviderRowProps {
  icon: KitIcon
  name: string
  /** None where the button beside it says the same. */
  pill: RowProps['pill'] | null
  detail: ReactNode
  /** The detail is why it doesn’t work. */
  problem?: boolean
  action?: ReactNode
  /** The provider is connected and works. */
  active?: boolean
  /** What was opened under it. */
  children?: ReactNode
}

export const ProviderRow = ({
  icon,
  name,
  pill,
  detail,
  problem = false,
  action,
  active = false,
  children,
}: ProviderRowProps) => (
  <li aria-label={name} className={cx(styles.row, active && styles.active)}>
    <div className={styles.line}>
      <Icon icon={icon} size={18} className={styles.icon} />
      <div className={styles.words}>
        <div className={styles.head}>
          <strong className={styles.name}>{name}</strong>
          {pill && <ProviderPill pill={pill} />}
        </div>
        <p
          title={typeof detail === 'string' ? detail : undefined}
          className={cx(styles.detail, problem && styles.problem)}
        >
          {detail}
        </p>
      </div>
      {action && <div className={styles.action}>{action}</div>}
    </div>
    {children && <div className={styles.under}>{children}</div>}
  </li>
)

export interface DefaultTagProps {
  isDefault: boolean
  onDefault: () => void
}

export const DefaultTag = ({ isDefault, onDefault }: DefaultTagProps) =>
  isDefault ? (
    <span className={styles.default}>Default for new projects</span>
  ) : (
    <Button variant="link" onClick={onDefault}>
      Make default
    </Button>
  )
