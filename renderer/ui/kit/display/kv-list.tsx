/** Facts as pairs, the name at the left and the value at the right, each on one line. */
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../cx'
import styles from './kv-list.module.css'

export interface KVItem {
  key: string
  value: ReactNode
  mono?: boolean
  tone?: 'success' | 'warning' | 'danger' | 'accent'
}

interface KVListProps extends Omit<ComponentProps<'dl'>, 'children'> {
  items: KVItem[]
}

export function KVList({ items, className, ...rest }: KVListProps) {
  return (
    <dl className={cx(styles.list, className)} {...rest}>
      {items.map(({ key, value, mono, tone }) => (
        <div key={key} className={styles.row}>
          <dt className={styles.key}>{key}</dt>
          <dd
            data-tone={tone}
            title={typeof value === 'string' ? value : undefined}
            className={cx(styles.value, mono && styles.mono)}
          >
            {value}
          </dd>
        </div>
      ))}
    </dl>
  )
}
