/** Single figures with their labels: what a page or a dialog sums up. */
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './tiles.module.css'

type TileProps = Omit<ComponentProps<'div'>, 'children'>
type Tone = 'neutral' | 'success' | 'warning' | 'danger' | 'accent'

interface KpiTileProps extends TileProps {
  label: ReactNode
  value: ReactNode
  delta?: ReactNode
  /** Whether the change is good; which way it went is told by the icon. */
  deltaTone?: Tone
  deltaIcon?: KitIcon
  context?: ReactNode
}

export function KpiTile({
  label,
  value,
  delta,
  deltaTone = 'neutral',
  deltaIcon,
  context,
  className,
  ...rest
}: KpiTileProps) {
  return (
    <div className={cx(styles.kpi, className)} {...rest}>
      <div title={typeof label === 'string' ? label : undefined} className={styles.kpiLabel}>
        {label}
      </div>
      <div className={styles.kpiValue}>{value}</div>
      {(delta != null || context != null) && (
        <div className={styles.change}>
          {delta != null && (
            <span data-tone={deltaTone} className={styles.delta}>
              {deltaIcon && <Icon icon={deltaIcon} size={12} />}
              {delta}
            </span>
          )}
          {context != null && <span>{context}</span>}
        </div>
      )}
    </div>
  )
}

interface SummaryTileProps extends TileProps {
  label: ReactNode
  value: ReactNode
}

export function SummaryTile({ label, value, className, ...rest }: SummaryTileProps) {
  return (
    <div className={className} {...rest}>
      <div className={styles.summaryValue}>{value}</div>
      <div className={styles.label}>{label}</div>
    </div>
  )
}

interface CounterTileProps extends SummaryTileProps {
  tone?: Tone
}

export function CounterTile({ label, value, tone = 'neutral', className, ...rest }: CounterTileProps) {
  return (
    <div data-tone={tone} className={cx(styles.counter, className)} {...rest}>
      <div className={styles.counterValue}>{value}</div>
      <div className={styles.label}>{label}</div>
    </div>
  )
}

interface StatStripProps extends ComponentProps<'div'> {
  /** How many stand side by side where there is room. By itself it follows the width. */
  columns?: number
}

/** One frame around a row of tiles, with rules between them. */
export function StatStrip({ columns, className, style, ...rest }: StatStripProps) {
  // A tile is at least 128 px wide: where so many don't fit side by side, they go on in the next line.
  const leastWidth = columns && { '--least': `max(128px, ${100 / columns}% - 1px)` }
  return <div className={cx(styles.strip, className)} style={{ ...leastWidth, ...style }} {...rest} />
}
