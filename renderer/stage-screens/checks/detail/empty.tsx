import type { ReactNode } from 'react'
import styles from './detail.module.css'

/** The text of a tab that has nothing to show yet. */
export const Empty = ({ children }: { children: ReactNode }) => <p className={styles.empty}>{children}</p>
