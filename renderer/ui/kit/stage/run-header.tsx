/** The head of a stage's screen: which run this is, and beside it what its gate waits for. */
import type { ComponentProps, ReactNode } from 'react'
import { pad2 } from '../../format/numbers'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './run-header.module.css'

export interface HeaderItem {
  icon: KitIcon
  label: ReactNode
  mono?: boolean
  title?: string
}

interface StageRunHeaderProps extends Omit<ComponentProps<'fieldset'>, 'title'> {
  /** A number is shown with two digits, a text as it is. */
  number: number | string
  title: string
  badge?: ReactNode
  meta?: HeaderItem[]
  gate?: ReactNode
  /** More lines under the facts. */
  children?: ReactNode
}

export function StageRunHeader({
  number,
  title,
  badge,
  meta = [],
  gate,
  className,
  children,
  ...rest
}: StageRunHeaderProps) {
  return (
    <fieldset aria-label="Run header" className={cx(styles.header, className)} {...rest}>
      <div className={styles.run}>
        <div className={styles.line}>
          <span className={styles.number}>{typeof number === 'number' ? pad2(number) : number}</span>
          <h1 title={title} className={styles.title}>
            {title}
          </h1>
          {badge}
        </div>
        {meta.length > 0 && (
          <ul className={styles.meta}>
            {meta.map(({ icon, label, mono, title: tooltip }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: labels may be alike, and an item is its place
              <li key={index} title={tooltip} className={styles.item}>
                <Icon icon={icon} size={13} className={styles.icon} />
                <span className={cx(styles.label, mono && styles.mono)}>{label}</span>
              </li>
            ))}
          </ul>
        )}
        {children}
      </div>
      {gate}
    </fieldset>
  )
}

type GateTone = 'accent' | 'success' | 'warning' | 'danger' | 'neutral'

export interface GateCardProps extends Omit<ComponentProps<'div'>, 'title'> {
  icon?: KitIcon
  tone?: GateTone
  title?: ReactNode
  description?: ReactNode
  spin?: boolean
  /** As wide as its place, and not as a header's side. */
  fluid?: boolean
}

export function GateCard({
  icon,
  tone = 'accent',
  title,
  description,
  spin = false,
  fluid = false,
  className,
  children,
  ...rest
}: GateCardProps) {
  return (
    <div
      data-tone={tone}
      title={!children && typeof description === 'string' ? description : undefined}
      className={cx(styles.gate, fluid && styles.fluid, className)}
      {...rest}
    >
      {children ?? (
        <>
          {icon && <Icon icon={icon} size={16} className={cx(styles.gateIcon, spin && styles.spin)} />}
          <div className={styles.gateText}>
            {title && <strong className={styles.gateTitle}>{title}</strong>}
            {description && <div className={styles.gateDescription}>{description}</div>}
          </div>
        </>
      )}
    </div>
  )
}
