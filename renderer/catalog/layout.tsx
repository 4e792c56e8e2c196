/** How the catalog lays out its samples: sections of labelled rows, each sample with its caption and its test id. */
import type { ReactNode } from 'react'
import { cx } from '../ui/kit'
import styles from './layout.module.css'

export function CatalogLink({ href, active, label }: { href: string; active: boolean; label: string }) {
  return (
    <a
      href={href}
      title={label}
      aria-current={active ? 'page' : undefined}
      className={cx(styles.link, active && styles.active)}
    >
      {label}
    </a>
  )
}

interface SectionProps {
  id: string
  title: string
  note: string
  children: ReactNode
}

export function Section({ id, title, note, children }: SectionProps) {
  return (
    <section id={id} data-testid={`catalog-${id}`} className={styles.section}>
      <header className={styles.head}>
        <h2 className={styles.title}>{title}</h2>
        <p className={styles.note}>{note}</p>
      </header>
      {children}
    </section>
  )
}

/** Rows of samples, or samples of full width, under each other. */
export function Stack({ children }: { children: ReactNode }) {
  return <div className={styles.stack}>{children}</div>
}

export function Row({ label, children, testId }: { label: string; children: ReactNode; testId?: string }) {
  return (
    <div className={styles.row}>
      <div className={styles.label}>{label}</div>
      <div data-testid={testId} className={styles.samples}>
        {children}
      </div>
    </div>
  )
}

interface SpecProps {
  /** By which automated checks find the sample. */
  id?: string
  caption?: string
  /** The sample takes the full width in place of its own. */
  stretch?: boolean
  className?: string
  children: ReactNode
}

/** A single sample. */
export function Spec({ id, caption, stretch = false, className, children }: SpecProps) {
  return (
    <div data-testid={id} className={cx(styles.spec, stretch && styles.stretch, className)}>
      {children}
      {caption && <span className={styles.caption}>{caption}</span>}
    </div>
  )
}
