/** Menus and pop-overs, and what stands in a menu. */
import { Ellipsis } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { Button } from '../controls'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import { Floating, type FloatingProps } from './floating'
import styles from './menu.module.css'

type RoleGiven = Omit<FloatingProps, 'role'>

export const Menu = (props: RoleGiven) => <Floating {...props} role="menu" />
export const Popover = (props: RoleGiven) => <Floating {...props} role="dialog" />

/** What can be done with a row, behind the three dots at its end. */
export const RowMenu = ({ label, ...menu }: Omit<RoleGiven, 'trigger' | 'align'> & { label: string }) => (
  <Menu
    {...menu}
    align="right"
    trigger={({ open, toggle }) => (
      <Button
        variant="ghost"
        size="sm"
        icon={Ellipsis}
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={toggle}
      />
    )}
  />
)

export interface MenuItemProps extends ComponentProps<'button'> {
  icon?: KitIcon
  label: ReactNode
  /** A second line under the label. */
  note?: ReactNode
  aside?: ReactNode
  danger?: boolean
}

/** An entry of a menu. It doesn't close the menu: its handler does. */
export function MenuItem({ icon, label, note, aside, danger, className, ...button }: MenuItemProps) {
  return (
    <button
      {...button}
      type="button"
      role="menuitem"
      className={cx(styles.item, danger && styles.danger, className)}
    >
      {icon && <Icon icon={icon} className={styles.icon} />}
      <span className={styles.text}>
        {label}
        {note && <span className={styles.note}>{note}</span>}
      </span>
      {aside && <span className={styles.aside}>{aside}</span>}
    </button>
  )
}

export function MenuLabel({ className, ...label }: ComponentProps<'div'>) {
  return <div {...label} className={cx(styles.label, className)} />
}

export function MenuSeparator() {
  return <hr className={styles.separator} />
}
