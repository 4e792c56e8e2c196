/** What an agent is about to rewrite can be seen, but not changed; what it does lies over it. */
import type { ReactNode } from 'react'
import { cx } from '../../../ui/kit'
import styles from './freezable.module.css'

interface FreezableProps {
  /** Lies over the content while there is something in it. */
  frozen: ReactNode
  className?: string
  children: ReactNode
}

export const Freezable = ({ frozen, className, children }: FreezableProps) => (
  <div className={styles.frame}>
    <div inert={Boolean(frozen)} aria-busy={Boolean(frozen)} className={cx(styles.content, className)}>
      {children}
    </div>
    {frozen && (
      <div role="status" className={styles.card}>
        {frozen}
      </div>
    )}
  </div>
)
