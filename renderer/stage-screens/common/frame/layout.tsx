/** What stands below the head of a stage’s screen. */
import type { ReactNode } from 'react'
import { Panes } from '../../../ui/kit'
import styles from './frame.module.css'

export const Middle = ({ children }: { children: ReactNode }) => (
  <div className={styles.middle}>{children}</div>
)

/** The stage's work, and beside it a narrow column that says how it stands. */
export const PanesWithRail = ({ children }: { children: ReactNode }) => (
  <Panes className={styles.withRail}>{children}</Panes>
)
