/** What the screen is about, over its form. */
import type { ReactNode } from 'react'
import styles from './form.module.css'

export const Heading = ({ title, children }: { title: string; children: ReactNode }) => (
  <header>
    <h1 className={styles.title}>{title}</h1>
    <p className={styles.lead}>{children}</p>
  </header>
)
