/** A labelled part of the form, for what isn't a single field: several controls, or a note. */
import type { ReactNode } from 'react'
import styles from './new-project.module.css'

interface SectionProps {
  label: string
  aside?: ReactNode
  children: ReactNode
}

export const Section = ({ label, aside, children }: SectionProps) => (
  <div className={styles.section}>
    <div className={styles.sectionHead}>
      <span className={styles.label}>{label}</span>
      {aside}
    </div>
    {children}
  </div>
)
