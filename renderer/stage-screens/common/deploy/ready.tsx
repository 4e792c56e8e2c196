/** The services that an environment stands on, and which of them are missing. */
import { CircleCheck, CircleDashed, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Icon } from '../../../ui/kit'
import styles from './ready.module.css'

export const ReadyList = ({ children }: { children: ReactNode }) => (
  <ul className={styles.list}>{children}</ul>
)

export interface ReadyProps {
  ok: boolean
  /** The service is missing, but the deployment can do without it. */
  warn?: boolean
  title: string
  detail: string
  action?: ReactNode
}

const PRESENT = { icon: CircleCheck, tone: 'success' }
const DISPENSABLE = { icon: TriangleAlert, tone: 'warning' }
const MISSING = { icon: CircleDashed, tone: 'danger' }

export function Ready({ ok, warn = false, title, detail, action }: ReadyProps) {
  const whileMissing = warn ? DISPENSABLE : MISSING
  const { icon, tone } = ok ? PRESENT : whileMissing
  return (
    <li data-tone={tone} className={styles.row}>
      <Icon icon={icon} className={styles.icon} />
      <div className={styles.text}>
        <strong className={styles.title}>{title}</strong>
        <span className={styles.detail}>{detail}</span>
      </div>
      {action}
    </li>
  )
}
