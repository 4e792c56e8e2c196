/** A page to work in: panes from edge to edge, each with its head, its sections, and a foot that stays while they scroll. */
import { type ComponentProps, type ReactNode, useId } from 'react'
import { cx } from '../cx'
import styles from './pane.module.css'

/** The panes side by side, as wide as the class says. */
export const Panes = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div className={cx(styles.panes, className)} {...rest} />
)

export const Pane = ({ className, ...rest }: ComponentProps<'section'>) => (
  <section className={cx(styles.pane, className)} {...rest} />
)

interface PaneBodyProps {
  /** The content reaches from edge to edge, as lists and sections do. */
  flush?: boolean
  /** For content that can't take the focus: the body takes it itself, under this name, so that the keyboard can scroll it. */
  label?: string
  className?: string
  children: ReactNode
}

/** What scrolls in a pane. Its width stays when a scroll bar appears, so that no line breaks anew. */
export const PaneBody = ({ flush = false, label, className, children }: PaneBodyProps) => (
  <div className={styles.scroller} {...(label && { role: 'group', 'aria-label': label, tabIndex: 0 })}>
    <div className={cx(styles.scrolled, flush && styles.flush, className)}>{children}</div>
  </div>
)

export const PaneHead = ({ title, children }: { title: string; children?: ReactNode }) => (
  <header className={styles.paneHead}>
    <h2 className={styles.paneTitle}>{title}</h2>
    {children}
  </header>
)

interface PaneSectionProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: ReactNode
  /** Facts or a small button at the end of the title's line. */
  aside?: ReactNode
  /** The content reaches from edge to edge, as a list with an inset does. */
  flush?: boolean
}

export function PaneSection({ title, aside, flush = false, className, children, ...rest }: PaneSectionProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className={cx(styles.section, className)} {...rest}>
      <header className={styles.head}>
        <h3 id={id} className={styles.title}>
          {title}
        </h3>
        {aside && <div className={styles.aside}>{aside}</div>}
      </header>
      <div className={flush ? undefined : styles.body}>{children}</div>
    </section>
  )
}

interface FootProps extends Omit<ComponentProps<'footer'>, 'title'> {
  /** Stands before the words: a switch, a way back. */
  lead?: ReactNode
  title?: ReactNode
  note?: ReactNode
  actions?: ReactNode
  /** What needs the whole width, such as a field to write in. */
  children?: ReactNode
}

export function Foot({ lead, title, note, actions, className, children, ...rest }: FootProps) {
  return (
    <footer className={cx(styles.foot, className)} {...rest}>
      {(lead || title || note || actions) && (
        <div className={styles.line}>
          {lead}
          <div className={styles.words}>
            {title && <span className={styles.footTitle}>{title}</span>}
            {note && <span className={styles.note}>{note}</span>}
          </div>
          {actions && <div className={styles.actions}>{actions}</div>}
        </div>
      )}
      {children}
    </footer>
  )
}
