/** Menus and pop-overs, and what stands in a menu. */
import { Ellipsis } from 'lucide-react'
import { type ComponentProps, createContext, type ReactNode, useContext } from 'react'
import { Button, type ButtonProps } from '../controls'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import { Floating, type FloatingProps } from './floating'
import styles from './menu.module.css'

/** A menu and a pop-over set the role of their panel themselves. */
type PanelProps = Omit<FloatingProps, 'role'>

export const Menu = (props: PanelProps) => <Floating {...props} role="menu" />
export const Popover = (props: PanelProps) => <Floating {...props} role="dialog" />

type MenuAttributes = Omit<PanelProps, 'trigger' | 'align' | 'children'>

interface MenuButtonProps extends Omit<ButtonProps, 'children' | 'onClick'>, Pick<PanelProps, 'align'> {
  /** The text on the button. */
  label?: ReactNode
  /** Attributes of the menu, not of its button. */
  menu?: MenuAttributes
  children: ReactNode
}

/** How an entry closes the menu that it stands in. Null outside of a `MenuButton`. */
const CloseMenu = createContext<(() => void) | null>(null)

/** A button that opens a menu, which closes as soon as something in it is chosen. */
export const MenuButton = ({ label, align, menu, children, ...button }: MenuButtonProps) => (
  <Menu
    {...menu}
    align={align}
    trigger={({ open, toggle }) => (
      <Button {...button} aria-haspopup="menu" aria-expanded={open} onClick={toggle}>
        {label}
      </Button>
    )}
  >
    {close => <CloseMenu value={close}>{children}</CloseMenu>}
  </Menu>
)

/** What can be done with a row, behind the three dots at its end. */
export const RowMenu = ({
  label,
  children,
  ...menu
}: MenuAttributes & { label: string; children: ReactNode }) => (
  <MenuButton variant="ghost" size="sm" icon={Ellipsis} aria-label={label} align="right" menu={menu}>
    {children}
  </MenuButton>
)

interface MenuItemProps extends ComponentProps<'button'> {
  icon?: KitIcon
  label: ReactNode
  /** A second line under the label. */
  note?: ReactNode
  aside?: ReactNode
  danger?: boolean
}

/** An entry of a menu. In a `MenuButton` it closes the menu by itself, anywhere else its `onClick` has to. */
export function MenuItem({ icon, label, note, aside, danger, className, onClick, ...button }: MenuItemProps) {
  const close = useContext(CloseMenu)
  return (
    <button
      {...button}
      onClick={event => {
        close?.()
        onClick?.(event)
      }}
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
