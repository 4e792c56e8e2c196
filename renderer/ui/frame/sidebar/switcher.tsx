/** What the switchers of projects and workspaces share: the button that names the open one, and the choices in its list. */
import { ChevronsUpDown } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cx, Icon, type KitIcon } from '../../kit'
import styles from './sidebar.module.css'

interface SwitcherButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  overline: string
  name: string
  collapsed: boolean
  /** All that is left of the button while the sidebar is folded. */
  icon?: KitIcon
  open: boolean
}

export function SwitcherButton({
  overline,
  name,
  collapsed,
  icon = ChevronsUpDown,
  open,
  ...button
}: SwitcherButtonProps) {
  return (
    <button type="button" aria-haspopup="dialog" aria-expanded={open} className={styles.switcher} {...button}>
      {!collapsed && (
        <span className={styles.switcherText}>
          <span className={styles.switcherLabel}>{overline}</span>
          <span className={styles.switcherName}>{name}</span>
        </span>
      )}
      <Icon icon={collapsed ? icon : ChevronsUpDown} size={collapsed ? 16 : 14} className={styles.quiet} />
    </button>
  )
}

interface ChoiceProps extends ComponentProps<'button'> {
  current: boolean
  mark: ReactNode
}

/** One of the things to switch to, with `mark` at its end. `data-choice` lets the arrow keys go through them. */
export function Choice({ current, mark, className, children, ...button }: ChoiceProps) {
  return (
    <button
      type="button"
      data-choice=""
      aria-current={current || undefined}
      className={cx(styles.choice, className)}
      {...button}
    >
      <span className={styles.choiceText}>{children}</span>
      {mark}
    </button>
  )
}
