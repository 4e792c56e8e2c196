/** A setting that can be on or off, as a row in a list of such settings. */
import type { ReactNode } from 'react'
import { Icon, type KitIcon, Switch } from '../ui/kit'
import styles from './switch-row.module.css'

interface SwitchRowProps {
  icon?: KitIcon
  title: string
  description: string
  on: boolean
  disabled?: boolean
  /**
   * Gets the value that the user wants. The row keeps no state, so it goes on showing the old one
   * until the parent changes it.
   */
  onChange: (on: boolean) => void
}

/**
 * The title is also the label of the switch, so it should be unique among the rows of a screen.
 */
export const SwitchRow = ({ icon, title, description, on, disabled, onChange }: SwitchRowProps) => (
  <li className={styles.row}>
    {icon && (
      <span className={styles.tile}>
        <Icon icon={icon} size={15} />
      </span>
    )}
    <div className={styles.words}>
      <div className={styles.title}>{title}</div>
      <p className={styles.text}>{description}</p>
    </div>
    <Switch label={title} checked={on} disabled={disabled} onChange={onChange} />
  </li>
)

/**
 * The rows are list items and need this list around them.
 */
export const SwitchRows = ({ children }: { children: ReactNode }) => (
  <ul className={styles.rows}>{children}</ul>
)
