/** A page to work in: the top bar, the stage’s head and notices, and under them panes from edge to edge. */
import type { ReactNode } from 'react'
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
