/** Content that can be seen but not changed while an agent rewrites it. What the agent does is shown over it. */
import type { ReactNode } from 'react'
import { cx } from '../../../ui/kit'
import styles from './freezable.module.css'

interface FreezableProps {
  /** What is shown over the content. While it is empty, the content can be changed. */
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
