/** A console: what an agent or a run writes, line by line, as it happens. */
import type { ComponentProps, ReactNode, Ref, UIEventHandler } from 'react'
import { cx } from '../cx'
import styles from './terminal.module.css'

export type TermTone = 'text' | 'strong' | 'muted' | 'success' | 'info' | 'warn' | 'error'

interface TerminalProps extends Omit<ComponentProps<'section'>, 'title'> {
  title?: ReactNode
  /** Names the output for assistive technology, in place of the title. */
  label?: string
  meta?: ReactNode
  /** Lines are still coming. */
  live?: boolean
  /** A dot that doesn't pulse, for a session that is open while nothing runs in it. */
  dot?: boolean
  actions?: ReactNode
  footer?: ReactNode
  bodyRef?: Ref<HTMLDivElement>
  onBodyScroll?: UIEventHandler<HTMLDivElement>
  bodyClassName?: string
  /** Fills a pane from edge to edge: no frame, and its text starts where the pane's does. */
  flush?: boolean
}

export function Terminal({
  title,
  label = typeof title === 'string' ? title : 'Output',
  meta,
  live = false,
  dot,
  actions,
  footer,
  bodyRef,
  onBodyScroll,
  bodyClassName,
  flush = false,
  className,
  children,
  ...rest
}: TerminalProps) {
  return (
    <section className={cx(styles.terminal, flush && styles.flush, className)} {...rest}>
      {(title || meta || actions) && (
        <header className={styles.head}>
          {live ? (
            <span role="img" aria-label="Live" className={cx(styles.dot, styles.live)} />
          ) : (
            dot && <span className={styles.dot} />
          )}
          <span className={styles.title}>{title}</span>
          {meta && <span className={styles.meta}>{meta}</span>}
          {actions}
        </header>
      )}
      <div
        role="log"
        aria-live={live ? 'polite' : 'off'}
        aria-label={label}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable to be scrolled with keys
        tabIndex={0}
        ref={bodyRef}
        onScroll={onBodyScroll}
        className={cx(styles.body, bodyClassName)}
      >
        {children}
      </div>
      {footer && <footer className={styles.foot}>{footer}</footer>}
    </section>
  )
}

interface TerminalLineProps extends ComponentProps<'div'> {
  tone?: TermTone
}

export function TerminalLine({ tone = 'text', className, ...rest }: TerminalLineProps) {
  return <div className={cx(styles.line, styles[tone], className)} {...rest} />
}

export type LogLevel = 'INFO' | 'OK' | 'WARN' | 'ERROR' | 'DEBUG'

const LEVEL_TONE: Record<LogLevel, TermTone> = {
  INFO: 'text',
  OK: 'success',
  WARN: 'warn',
  ERROR: 'error',
  DEBUG: 'muted',
}

interface LogLineProps extends ComponentProps<'div'> {
  time?: ReactNode
  level?: LogLevel
  /** The message's own tone, in place of its level's. */
  tone?: TermTone
}

export function LogLine({ time, level, tone, className, children, ...rest }: LogLineProps) {
  const levelTone = level ? LEVEL_TONE[level] : 'text'
  return (
    <div className={cx(styles.entry, className)} {...rest}>
      {time != null && <span className={styles.time}>{time}</span>}
      {level && <span className={cx(styles.level, styles[levelTone])}>{level}</span>}
      <span className={cx(styles.message, styles[tone ?? levelTone])}>{children}</span>
    </div>
  )
}

interface TerminalMessageProps extends ComponentProps<'div'> {
  author: ReactNode
  /** "you" is the user's side, any other the agent's. */
  from: string
  /** What the message does, or when it came. */
  tag?: ReactNode
  /** In place of the side's own: "text" is quiet, "warn" asks for something, "error" tells that the work stopped. */
  tone?: 'text' | 'info' | 'success' | 'warn' | 'error'
}

export function TerminalMessage({
  author,
  from,
  tag,
  tone = from === 'you' ? 'info' : 'success',
  className,
  children,
  ...rest
}: TerminalMessageProps) {
  return (
    <div className={cx(styles.said, styles[tone], className)} {...rest}>
      <div className={styles.author}>
        {author}
        {tag && <span className={styles.tag}>{tag}</span>}
      </div>
      {children && <div className={styles.words}>{children}</div>}
    </div>
  )
}

export function TerminalCursor() {
  return (
    <span aria-hidden="true" className={styles.cursor}>
      ▍
    </span>
  )
}
