/** A part of the form that holds more than one control, or none yet. */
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
