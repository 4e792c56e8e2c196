/** The head of a page, and what stands in the place of things that aren't there yet. */
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './page.module.css'

/**
 * The native `title` attribute takes only a string, so it is left out here and `title` can be any
 * node, drawn as the heading.
 */
interface PageHeaderProps extends Omit<ComponentProps<'header'>, 'title' | 'children'> {
  title: ReactNode
  subtitle?: ReactNode
  aside?: ReactNode
}

/**
 * An empty string or a missing `subtitle` or `aside` leaves out its wrapper too, so no empty box
 * takes up room. `className` is added to the header's own class, while whatever else is in `rest`
 * goes onto the `<header>` and wins over what stands before it.
 */
export function PageHeader({ title, subtitle, aside, className, ...rest }: PageHeaderProps) {
  return (
    <header className={cx(styles.header, className)} {...rest}>
      <div className={styles.words}>
        <h1 className={styles.title}>{title}</h1>
        {subtitle && <p className={styles.subtitle}>{subtitle}</p>}
      </div>
      {aside && <div className={styles.aside}>{aside}</div>}
    </header>
  )
}

interface EmptyStateProps extends Omit<ComponentProps<'div'>, 'title' | 'children'> {
  icon: KitIcon
  title: ReactNode
  description?: ReactNode
  actions?: ReactNode
}

/**
 * The heading is an `<h2>`, one level below the `<h1>` of `PageHeader`.
 */
export function EmptyState({ icon, title, description, actions, className, ...rest }: EmptyStateProps) {
  return (
    <div className={cx(styles.empty, className)} {...rest}>
      <span className={styles.emptyIcon}>
        <Icon icon={icon} size={18} />
      </span>
      <h2 className={styles.emptyTitle}>{title}</h2>
      {description && <p className={styles.emptyText}>{description}</p>}
      {actions && <div className={styles.emptyActions}>{actions}</div>}
    </div>
  )
}
