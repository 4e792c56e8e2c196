/** Ways to other screens: the sidebar's entries, and the column of a screen that has pages of its own. */
import type { ComponentProps, ReactNode } from 'react'
import { NavLink } from 'react-router'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './nav.module.css'

/**
 * Both kinds of entry take these four over. NavLink would accept a function as className, too, but
 * here it has to be a plain string, because cx joins it with the entry's own classes.
 */
type LinkProps = Omit<ComponentProps<typeof NavLink>, 'to' | 'className' | 'children' | 'style'>

interface NavItemProps extends LinkProps {
  to: string
  icon: KitIcon
  label: string
  className?: string
  collapsed?: boolean
  disabled?: boolean
  /** An update waits behind this entry. */
  notice?: boolean
}

export function NavItem({
  to,
  icon,
  label,
  className,
  collapsed = false,
  disabled = false,
  notice = false,
  ...rest
}: NavItemProps) {
  const classNames = cx(styles.item, collapsed && styles.collapsed, className)
  // While collapsed, the label isn't drawn, so aria-label has to name the link. The title can't do
  // that alone: with a notice, a label "Tools" gives the title "Tools — update available".
  const nameAttributes = {
    title: tooltipOf({ label, collapsed, notice }),
    'aria-label': collapsed ? label : undefined,
  }
  const content = (
    <>
      <Icon icon={icon} size={16} className={styles.icon} />
      {!collapsed && <span className={styles.label}>{label}</span>}
      {notice && <span className={styles.notice} />}
    </>
  )

  // An anchor without href leads nowhere, and Tab passes it by. The rest props aren't applied
  // here, so a caller's onClick doesn't run while the entry is off.
  if (disabled) {
    return (
      <a role="link" aria-disabled="true" className={cx(classNames, styles.disabled)} {...nameAttributes}>
        {content}
      </a>
    )
  }
  return (
    <NavLink
      to={to}
      className={({ isActive }) => cx(classNames, isActive && styles.active)}
      {...nameAttributes}
      {...rest}
    >
      {content}
    </NavLink>
  )
}

/**
 * A notice comes first, because its mark has no text of its own. Without one, a tooltip is needed
 * only where the label isn't visible.
 */
function tooltipOf({ label, collapsed, notice }: Pick<NavItemProps, 'label' | 'collapsed' | 'notice'>) {
  if (notice) return `${label} — update available`
  return collapsed ? label : undefined
}

interface SubNavProps extends ComponentProps<'nav'> {
  label: string
  footer?: ReactNode
}

/**
 * The label serves twice: as the visible heading, and as the name that tells this landmark from
 * other navigation on the page.
 */
export function SubNav({ label, footer, className, children, ...rest }: SubNavProps) {
  return (
    <nav aria-label={label} className={cx(styles.subNav, className)} {...rest}>
      <h2 className={styles.subNavLabel}>{label}</h2>
      {children}
      {footer && <div className={styles.subNavFooter}>{footer}</div>}
    </nav>
  )
}

interface SubNavItemProps extends LinkProps {
  to: string
  icon: KitIcon
  label: string
  className?: string
}

export function SubNavItem({ to, icon, label, className, ...rest }: SubNavItemProps) {
  return (
    <NavLink
      to={to}
      className={({ isActive }) => cx(styles.subItem, className, isActive && styles.subActive)}
      {...rest}
    >
      <Icon icon={icon} size={16} className={styles.icon} />
      <span className={styles.label}>{label}</span>
    </NavLink>
  )
}
