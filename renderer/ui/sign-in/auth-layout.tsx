/** The screens before the application: the product told on the left, what has to be done on the right. */
import type { ReactNode } from 'react'
import { Badge, Brand, Titlebar } from '../kit'
import styles from './auth-layout.module.css'
import { FooterLinks } from './links'

/**
 * What the left side tells. The text and the picture travel together, so a caller of AuthLayout
 * replaces all of it or nothing.
 */
interface Panel {
  title: string
  body: string
  /** A picture of what the words say, such as a list of stages. */
  preview: ReactNode
}

/**
 * Number, name and status of each stage in the picture. The number is also the React key, so it
 * has to be unique; `as const` keeps the statuses literal instead of widening them to `string`.
 */
const PREVIEW = [
  ['01', 'Premise / Need', 'done'],
  ['02', 'Features', 'done'],
  ['03', 'Visual Identity', 'done'],
  ['04', 'Screen Flow', 'running'],
  ['05', 'Phase Breakdown', 'queued'],
  ['06', 'Implementation', 'queued'],
] as const

/**
 * What the left side shows unless a screen brings its own panel. It is built once, when the module
 * loads, and its picture stops at the sixth of the ten stages.
 */
const PRODUCT: Panel = {
  title: 'From one line to production.',
  body: 'Ten stages, each with one result. Agents do the work on your machine; nothing moves on until you approve it.',
  preview: (
    <ol className={styles.rows}>
      {PREVIEW.map(([number, name, status]) => (
        <li key={number} data-status={status} className={styles.stage}>
          <span className={styles.number}>{number}</span>
          <span className={styles.name}>{name}</span>
          <Badge status={status} />
        </li>
      ))}
    </ol>
  ),
}

/**
 * Lays out the title bar, the brand panel and one column for `children`. The login screen and the
 * screen for an unconfirmed session pass only children, so both show PRODUCT.
 */
export function AuthLayout({ children, panel = PRODUCT }: { children: ReactNode; panel?: Panel }) {
  return (
    <div className={styles.window}>
      <Titlebar />
      <div className={styles.panes}>
        <section aria-label="Plovin Arbenza" className={styles.brandPanel}>
          <Brand className={styles.logo} />
          <div>
            <p className={styles.title}>{panel.title}</p>
            <p className={styles.body}>{panel.body}</p>
            {panel.preview}
          </div>
          <FooterLinks />
        </section>
        <main className={styles.plane}>
          <div className={styles.column}>{children}</div>
        </main>
      </div>
    </div>
  )
}
