/** The surfaces that hold a screen's content: panels of rows, cards beside them, sections of settings, a side panel. */
import { X } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { Button } from '../controls/button'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import { useLayer } from '../layers/stack'
import styles from './panels.module.css'

/**
 * The native `title` is a string attribute, so it is omitted to let the heading take any node.
 */
interface PanelProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: ReactNode
  count?: ReactNode
  actions?: ReactNode
  /** The content reaches from edge to edge, as rows do. */
  flush?: boolean
}

/**
 * `count` is compared with `undefined`, so a count of 0 is still shown. `actions` is tested for
 * truth and leaves no empty wrapper behind.
 */
export function Panel({ title, count, actions, flush = false, className, children, ...rest }: PanelProps) {
  return (
    <section className={cx(styles.surface, className)} {...rest}>
      <header className={styles.panelHead}>
        <h2 className={styles.title}>{title}</h2>
        {count !== undefined && <span className={styles.count}>{count}</span>}
        {actions && <div className={styles.actions}>{actions}</div>}
      </header>
      <div className={flush ? undefined : styles.body}>{children}</div>
    </section>
  )
}

export function Card({ className, ...rest }: ComponentProps<'section'>) {
  return <section className={cx(styles.surface, styles.card, className)} {...rest} />
}

interface CardTitleProps extends ComponentProps<'div'> {
  aside?: ReactNode
}

/**
 * The children become the heading's text, while `aside` is placed next to it without a wrapper and
 * brings its own layout.
 */
export function CardTitle({ aside, className, children, ...rest }: CardTitleProps) {
  return (
    <div className={cx(styles.cardHead, className)} {...rest}>
      <h2 className={styles.title}>{children}</h2>
      {aside}
    </div>
  )
}

interface DrawerProps extends Omit<ComponentProps<'section'>, 'title'> {
  /**
   * Must be a string, because it is also the heading's tooltip, which shows the whole title where
   * the line is cut.
   */
  title: string
  subtitle?: ReactNode
  icon?: KitIcon
  tone?: 'neutral' | 'accent' | 'success' | 'warning' | 'danger'
  onClose?: () => void
  actions?: ReactNode
  footer?: ReactNode
}

/** Stands beside what it tells more about, so it is no dialog: the focus may leave it. Escape closes it, wherever the focus is. */
export function Drawer({
  title,
  subtitle,
  icon,
  tone = 'neutral',
  onClose,
  actions,
  footer,
  className,
  children,
  ...rest
}: DrawerProps) {
  // Links the section to its heading, so that the drawer is announced by its title. A generated id
  // keeps several drawers on one page apart.
  const titleId = useId()
  // The returned value says whether the key was used. Other keys, and Escape in a drawer without
  // `onClose`, return false with the event untouched. Escape with `onClose` has its default action
  // prevented before the drawer is closed, and returns true.
  useLayer(event => {
    if (event.key !== 'Escape' || !onClose) return false
    event.preventDefault()
    onClose()
    return true
  })
  // Without `onClose` there is no close button either, so such a drawer offers the user no way of
  // its own to close it. `rest` is spread last and can replace the label, but not the joined
  // classes.
  return (
    <section aria-labelledby={titleId} className={cx(styles.drawer, className)} {...rest}>
      <header className={styles.drawerHead}>
        {icon && (
          <span data-tone={tone} className={styles.drawerIcon}>
            <Icon icon={icon} size={16} />
          </span>
        )}
        <div className={styles.drawerWords}>
          <h2 id={titleId} title={title} className={styles.drawerTitle}>
            {title}
          </h2>
          {subtitle && <p className={styles.drawerSubtitle}>{subtitle}</p>}
        </div>
        {actions}
        {onClose && <Button variant="ghost" size="sm" icon={X} aria-label="Close" onClick={onClose} />}
      </header>
      <div className={styles.drawerBody}>{children}</div>
      {footer && <footer className={styles.drawerFooter}>{footer}</footer>}
    </section>
  )
}

interface SettingsSectionProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: ReactNode
  description: ReactNode
}

/**
 * The heading and its description share one header, apart from the body that holds the controls.
 * Both are required, so the header never has an empty line.
 */
export function SettingsSection({ title, description, className, children, ...rest }: SettingsSectionProps) {
  return (
    <section className={cx(styles.settings, className)} {...rest}>
      <header>
        <h2 className={styles.settingsTitle}>{title}</h2>
        <p className={styles.settingsText}>{description}</p>
      </header>
      <div className={styles.settingsBody}>{children}</div>
    </section>
  )
}
