/** A page to look through: where it is and what can be done at its top, its content scrolling under it. */
import type { ReactNode } from 'react'
import { type Crumb, Topbar } from '../kit'
import styles from './page.module.css'

export interface PageProps {
  crumbs: Crumb[]
  actions?: ReactNode
  children: ReactNode
}

export function Page({ children, ...topbar }: PageProps) {
  return (
    <>
      <Topbar {...topbar} />
      <div className={styles.page}>{children}</div>
    </>
  )
}
