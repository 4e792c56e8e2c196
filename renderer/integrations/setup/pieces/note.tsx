/** A remark in small type, in or below the steps of a tool. */
import type { ReactNode } from 'react'
import { Icon, type KitIcon } from '../../../ui/kit'
import styles from './note.module.css'

interface NoteProps {
  tone?: 'muted' | 'warning' | 'success' | 'danger'
  icon?: KitIcon
  children: ReactNode
}

export const Note = ({ tone = 'muted', icon, children }: NoteProps) => (
  <div data-tone={tone} className={styles.note}>
    {icon && <Icon icon={icon} size={13} className={styles.icon} />}
    <div className={styles.words}>{children}</div>
  </div>
)
