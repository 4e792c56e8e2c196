/** The fields of a setup that are right as they are for most products. */
import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Icon } from '../../../ui/kit'
import styles from './fields.module.css'

export interface AdvancedProps {
  /** What is in there, for whoever looks for it. */
  about: string
  /** What was set otherwise than it would be by itself: it counts also while it is closed. */
  set?: readonly (string | false | null | undefined)[]
  /** Something in there needs a look. */
  open?: boolean
  children: ReactNode
}

export function Advanced({ about, set = [], open = false, children }: AdvancedProps) {
  const sum = set.filter(Boolean).join(' · ')
  // Whoever has just mended it in there mustn’t have it closed under their hands.
  const [opened, setOpened] = useState(open)
  if (open && !opened) setOpened(true)
  return (
    <details open={opened} className={styles.advanced}>
      <summary>
        <Icon icon={ChevronRight} size={14} className={styles.chevron} />
        <strong>Advanced</strong>
        <span className={styles.about}>{sum ? `Set: ${sum}` : about}</span>
      </summary>
      <div className={styles.more}>{children}</div>
    </details>
  )
}
