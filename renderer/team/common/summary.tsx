/** The figures at the top of a screen that refreshes by itself, and how old they are. */
import { useConnectivity, useNow } from '../../ui/data'
import { liveLabel } from '../../ui/format'
import { StatusDot } from '../../ui/kit'
import styles from './summary.module.css'

interface Figure {
  value: number
  label: string
  /** Highlighted unless it is 0: it counts what waits for a person. */
  needsPerson?: boolean
}

interface SummaryProps {
  figures: Figure[]
  updatedAt: number | null
  /** Why there was no newer answer. */
  error: string | null
}

export const Summary = ({ figures, updatedAt, error }: SummaryProps) => (
  <div className={styles.summary}>
    {figures.map(({ value, label, needsPerson }) => (
      // biome-ignore lint/a11y/useSemanticElements: a figure with its word is no part of a form
      <div key={label} role="group" aria-label={`${value} ${label}`} className={styles.figure}>
        <span className={needsPerson && value ? styles.asks : styles.value}>{value}</span> {label}
      </div>
    ))}
    <Freshness updatedAt={updatedAt} error={error} />
  </div>
)

/** A component of its own, since it is drawn again every second. */
function Freshness({ updatedAt, error }: Pick<SummaryProps, 'updatedAt' | 'error'>) {
  const { online } = useConnectivity()
  const now = useNow({ isRunning: online && !error })
  if (!online) {
    return (
      <StatusDot tone="warning" className={styles.fresh}>
        Offline · news comes when you reconnect
      </StatusDot>
    )
  }
  return (
    <StatusDot tone={error ? 'warning' : 'success'} title={error ?? undefined} className={styles.fresh}>
      {error ? 'Couldn’t refresh — retrying' : liveLabel(updatedAt, now)}
    </StatusDot>
  )
}
