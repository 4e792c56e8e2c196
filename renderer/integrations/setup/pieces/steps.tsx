/** The frame of a setup panel: a section with a title, and the numbered steps until the tool is connected. */
import { Check, CircleDashed, RefreshCw, TriangleAlert } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { Button, Icon } from '../../../ui/kit'
import styles from './steps.module.css'

/**
 * Section draws a titled region with an optional refresh button, and Steps wraps the rows that
 * Step draws. Each row's badge follows from its state through one lookup table, so callers pass a
 * state and words, not icons or colours.
 */
interface SectionProps {
  title: string
  /** Checks the tool again. Undefined while something else runs. */
  onRefresh?: () => void
  refreshing?: boolean
  children: ReactNode
}

/**
 * The button stays while refreshing is true even though onRefresh is undefined then: it is
 * disabled instead of vanishing from the header. With neither of the two, there is no button.
 */
export function Section({ title, onRefresh, refreshing = false, children }: SectionProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className={styles.section}>
      <header className={styles.head}>
        <h3 id={id} className={styles.title}>
          {title}
        </h3>
        {(onRefresh || refreshing) && (
          <Button
            variant="ghost"
            size="sm"
            icon={RefreshCw}
            title="Check again"
            aria-label="Check again"
            disabled={!onRefresh}
            className={refreshing ? styles.refreshing : undefined}
            onClick={onRefresh}
          />
        )}
      </header>
      {children}
    </section>
  )
}

export const Steps = ({ children }: { children: ReactNode }) => <ol>{children}</ol>

export type StepState = 'done' | 'warn' | 'todo' | 'blocked'

/**
 * A null icon makes the badge show the step's number. Every StepState needs an entry, because Step
 * looks its state up here without a fallback.
 */
const STEP_ICON = {
  done: { tone: 'success', icon: Check },
  warn: { tone: 'warning', icon: TriangleAlert },
  todo: { tone: 'accent', icon: null },
  blocked: { tone: 'muted', icon: CircleDashed },
} as const

interface StepProps {
  /** The step's number, from 1. */
  n: number
  state: StepState
  title: ReactNode
  detail?: ReactNode
}

/**
 * Lets a function describe a step without knowing its place; the panel that lists the steps adds
 * n.
 */
export type StepWords = Omit<StepProps, 'n'>

export function Step({ n, state, title, detail }: StepProps) {
  const { tone, icon } = STEP_ICON[state]
  return (
    <li data-state={state} className={styles.step}>
      <span data-tone={tone} className={styles.badge}>
        {icon ? <Icon icon={icon} size={12} strokeWidth={2.25} /> : n}
      </span>
      <div className={styles.words}>
        <p className={styles.name}>{title}</p>
        {detail && <div className={styles.detail}>{detail}</div>}
      </div>
    </li>
  )
}
