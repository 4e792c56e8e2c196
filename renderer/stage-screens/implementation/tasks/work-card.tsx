/** The card over the agent’s output: it says what the output belongs to, how that stands, and a few facts. */
import type { ReactNode } from 'react'
import type { SignState } from '../../../ui/kit'
import { Sign } from '../../../ui/kit'
import styles from './tasks.module.css'

interface WorkCardProps {
  /** Left out for tasks: the list beside the card shows their sign already. */
  sign?: SignState
  title: string
  hint?: string
  /** How long it runs, or how it ended. */
  time?: ReactNode
  children?: ReactNode
}

export const WorkCard = ({ sign, title, hint, time, children }: WorkCardProps) => (
  <section aria-label={title} className={styles.card}>
    <header className={styles.head}>
      {sign && <Sign state={sign} />}
      <h2 title={hint ?? title} className={styles.title}>
        {title}
      </h2>
      {time && <span className={styles.time}>{time}</span>}
    </header>
    {children && <div className={styles.facts}>{children}</div>}
  </section>
)

/** Why the work wasn’t finished, or what else the user should know of it. */
export const Reason = ({ tone, children }: { tone?: 'warning' | 'danger'; children: string }) => (
  <p data-tone={tone} className={styles.reason}>
    {children}
  </p>
)
