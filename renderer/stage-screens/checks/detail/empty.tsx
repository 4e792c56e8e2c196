import type { ReactNode } from 'react'
import styles from './detail.module.css'

/** In the place of what there isn’t yet. */
export const Empty = ({ children }: { children: ReactNode }) => <p className={styles.empty}>{children}</p>
