/** The head of every chart: what it shows, a line that explains it, and what its colors stand for. */
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../cx'
import styles from './chart-head.module.css'
import type { StatusTone } from './status'

interface ChartHeadProps extends Omit<ComponentProps<'header'>, 'title' | 'children'> {
  title: ReactNode
  note?: ReactNode
  legend?: { label: string; tone: StatusTone | 'inverse' }[]
}

export const ChartHead = ({ title, note, legend, className, ...rest }: ChartHeadProps) => (
  <header className={cx(styles.head, className)} {...rest}>
    <div className={styles.words}>
      <h2 className={styles.title}>{title}</h2>
      {note && <p className={styles.note}>{note}</p>}
    </div>
    {legend && (
      <ul className={styles.legend}>
        {legend.map(({ label, tone }) => (
          <li key={label} data-tone={tone} className={styles.key}>
            {label}
          </li>
        ))}
      </ul>
    )}
  </header>
)
