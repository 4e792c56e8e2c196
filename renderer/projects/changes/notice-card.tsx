/** The card in a project's rail that asks for a decision about its pipeline. */
import type { ReactNode } from 'react'
import { Card, CardTitle, Icon, type KitIcon } from '../../ui/kit'
import styles from './notice-card.module.css'

interface NoticeCardProps {
  tone: 'warning' | 'danger'
  /** Names the card for assistive technology. */
  label: string
  icon: KitIcon
  title: string
  aside?: ReactNode
  description: string
  actions: ReactNode
  children: ReactNode
}

export const NoticeCard = ({
  tone,
  label,
  icon,
  title,
  aside,
  description,
  actions,
  children,
}: NoticeCardProps) => (
  <Card role="group" aria-label={label} data-tone={tone} className={styles.card}>
    <CardTitle aside={aside}>
      <span className={styles.title}>
        <Icon icon={icon} />
        {title}
      </span>
    </CardTitle>
    <p className={styles.text}>{description}</p>
    {children}
    <div className={styles.actions}>{actions}</div>
  </Card>
)

/** Below the card's text: what follows from the decision, or the reason why it can't be taken now. */
export const NoticeHint = ({ blocked, note }: { blocked?: string; note?: string }) =>
  (blocked || note) && <p className={blocked ? styles.blocked : styles.hint}>{blocked || note}</p>
