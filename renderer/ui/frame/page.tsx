/** A page to look through: where it is and what can be done at its top, its content scrolling under it. */
import type { ReactNode } from 'react'
import { type Crumb, Topbar } from '../kit'
import styles from './page.module.css'

interface PageProps {
  crumbs: Crumb[]
  actions?: ReactNode
  /** Stands beside the content, and scrolls by itself. Null keeps its column while there is nothing to show in it. */
  aside?: ReactNode
  children: ReactNode
}

export function Page({ aside, children, ...topbar }: PageProps) {
  const page = <div className={styles.page}>{children}</div>
  return (
    <>
      <Topbar {...topbar} />
      {aside === undefined ? (
        page
      ) : (
        <div className={styles.columns}>
          {page}
          {aside}
        </div>
      )}
    </>
  )
}
