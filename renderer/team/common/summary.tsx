/** The few figures over a screen that follows by itself, and how fresh they are. */
import { useNow } from '../../ui/data'
import { liveLabel } from '../../ui/format'
import { StatusDot } from '../../ui/kit'
import styles from './summary.module.css'

interface Figure {
  value: number
  label: string
  /** Something waits for a person. */
  asks?: boolean
}

interface SummaryProps {
  figures: Figure[]
  updatedAt: number | null
  /** Why there was no newer answer. */
  error: string | null
}

export const Summary = ({ figures, updatedAt, error }: SummaryProps) => (
  <div className={styles.summary}>
    {figures.map(({ value, label, asks }) => (
      // biome-ignore lint/a11y/useSemanticElements: a figure with its word is no part of a form
      <div key={label} role="group" aria-label={`${value} ${label}`} className={styles.figure}>
        <span className={asks && value ? styles.asks : styles.value}>{value}</span> {label}
      </div>
    ))}
    <Freshness updatedAt={updatedAt} error={error} />
  </div>
)

/** By itself, so that the seconds draw nothing else anew. */
function Freshness({ updatedAt, error }: Pick<SummaryProps, 'updatedAt' | 'error'>) {
  const now = useNow({ isRunning: !error })
  return (
    <StatusDot tone={error ? 'warning' : 'success'} title={error ?? undefined} className={styles.fresh}>
      {error ? 'Couldn’t refresh — retrying' : liveLabel(updatedAt, now)}
    </StatusDot>
  )
}
