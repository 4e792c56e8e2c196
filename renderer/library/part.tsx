/** A part of an artifact's drawer with a title of its own. A line separates it from the one above. */
import { type ReactNode, useId } from 'react'
import { CardTitle } from '../ui/kit'
import styles from './part.module.css'

interface PartProps {
  title: string
  aside?: ReactNode
  children: ReactNode
}

export function Part({ title, aside, children }: PartProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className={styles.part}>
      <CardTitle aside={aside}>
        <span id={id}>{title}</span>
      </CardTitle>
      {children}
    </section>
  )
}
