import type { ReactNode } from 'react'
import { cx } from '../../../ui/kit'
import styles from './question-card.module.css'

/** The mark before an answer: its number, or an icon. */
export const Chip = ({ on, children }: { on: boolean; children: ReactNode }) => (
  <span aria-hidden className={cx(styles.chip, on && styles.chipOn)}>
    {children}
  </span>
)
