/** The strips at the top: the window's own, and the one that says where you are and what you can do here. */
import { ChevronRight } from 'lucide-react'
import { type ComponentProps, type ReactNode, useRef } from 'react'
import { Link } from 'react-router'
import { cx } from '../cx'
import { dragRegion, noDragRegion } from '../drag-region'
import { Icon } from '../icon'
import styles from './bars.module.css'
import { useRoomForWords } from './room-for-words'

interface TitlebarProps extends Omit<ComponentProps<'div'>, 'children'> {
  title?: string
}

/**
 * The whole strip drags the window, as it holds no controls that would need an exemption. `title`
 * is taken out of `rest`, so it is drawn as text and doesn't become a tooltip.
 */
export function Titlebar({ title = 'Plovin Arbenza', className, ...rest }: TitlebarProps) {
  return (
    <div data-testid="titlebar" className={cx(styles.titlebar, dragRegion, className)} {...rest}>
      <span className={styles.windowTitle}>{title}</span>
    </div>
  )
}

/**
 * Without `to`, a crumb is plain text. The last crumb is plain text even with it.
 */
export interface Crumb {
  label: string
  to?: string
}

interface BreadcrumbsProps extends Omit<ComponentProps<'nav'>, 'children'> {
  crumbs: Crumb[]
}

/**
 * Each link is exempted from dragging by itself, since `Topbar` makes the strip around it a drag
 * region. An empty list gives an empty trail.
 */
export function Breadcrumbs({ crumbs, className, ...rest }: BreadcrumbsProps) {
  return (
    <nav aria-label="Breadcrumb" className={cx(styles.breadcrumbs, className)} {...rest}>
      <ol className={styles.trail}>
        {crumbs.map(({ label, to }, index) => {
          // Of three crumbs, the one with index 2 is current: it gets `aria-current` and is no
          // link, because it would only lead to where the user already is.
          const isCurrent = index === crumbs.length - 1
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: a crumb is its place in the trail
            <li key={index} title={label} className={cx(styles.crumb, isCurrent && styles.current)}>
              {index > 0 && <Icon icon={ChevronRight} size={13} className={styles.chevron} />}
              {to && !isCurrent ? (
                <Link to={to} className={cx(styles.crumbText, styles.link, noDragRegion)}>
                  {label}
                </Link>
              ) : (
                <span aria-current={isCurrent ? 'page' : undefined} className={styles.crumbText}>
                  {label}
                </span>
              )}
            </li>
          )
        })}
      </ol>
    </nav>
  )
}

/**
 * `ref` is left out because `Topbar` needs the header's ref for itself. One that came in with
 * `rest` would replace it, as `rest` is spread later.
 */
interface TopbarProps extends Omit<ComponentProps<'header'>, 'children' | 'ref'> {
  crumbs: Crumb[]
  actions?: ReactNode
}

export function Topbar({ crumbs, actions, className, ...rest }: TopbarProps) {
  // The first selector picks the text of each crumb, which has to remain the last child of its
  // `<li>`: the chevron stands before it for this reason too. An element added after the text
  // would be picked in its place.
  const bar = useRef<HTMLElement>(null)
  // Where the breadcrumbs would be cut off, the plainest buttons show only their icons.
  useRoomForWords(bar, 'nav li > :last-child', '[data-variant="ghost"]')
  // The actions are exempt from dragging as a group, so the gaps between the buttons don't move
  // the window either.
  return (
    <header ref={bar} className={cx(styles.topbar, dragRegion, className)} {...rest}>
      <Breadcrumbs crumbs={crumbs} />
      {actions && <div className={cx(styles.actions, noDragRegion)}>{actions}</div>}
    </header>
  )
}
