/** A titled list in the report. */
import { type ReactNode, useId } from 'react'
import { List } from '../../../ui/kit'
import styles from './report.module.css'

export function Section({ title, meta, children }: { title: string; meta: string; children: ReactNode }) {
  // The generated id is unique for each instance, so several sections on one page are each
  // labelled by their own heading.
  const id = useId()
  // An empty meta leaves its span out altogether.
  return (
    <section aria-labelledby={id}>
      <header className={styles.sectionHead}>
        <h4 id={id} className={styles.sectionTitle}>
          {title}
        </h4>
        {meta && <span className={styles.meta}>{meta}</span>}
      </header>
      <List>{children}</List>
    </section>
  )
}
