/** A page to work in: the top bar, the stage’s head and notices, and under them panes from edge to edge. */
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../../../ui/kit'
import styles from './stage-page.module.css'
import { TopBar, type TopBarProps } from './top-bar'

export interface StagePageProps extends Omit<TopBarProps, 'children'> {
  actions: ReactNode
  /** The run header with the gate. */
  head: ReactNode
  /** What has to be said over the panes. */
  notices?: ReactNode
  children: ReactNode
}

export const StagePage = ({ actions, head, notices, children, ...bar }: StagePageProps) => (
  <>
    <TopBar {...bar}>{actions}</TopBar>
    <div className={styles.head}>{head}</div>
    <div className={styles.notices}>{notices}</div>
    {children}
  </>
)

/** The panes side by side, as wide as the class says. */
export const Panes = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div className={cx(styles.panes, className)} {...rest} />
)

export const Pane = ({ className, ...rest }: ComponentProps<'section'>) => (
  <section className={cx(styles.pane, className)} {...rest} />
)

/** What scrolls in a pane. Its width stays when a scroll bar appears, so that no line breaks anew. */
export const PaneBody = ({ className, children }: { className?: string; children: ReactNode }) => (
  <div className={styles.scroller}>
    <div className={cx(styles.body, className)}>{children}</div>
  </div>
)

export const PaneHead = ({ title, children }: { title: string; children?: ReactNode }) => (
  <header className={styles.paneHead}>
    <h2 className={styles.paneTitle}>{title}</h2>
    {children}
  </header>
)
