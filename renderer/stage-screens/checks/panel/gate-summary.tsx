/** Takes the place of the gate card: counts the checks by their status, and says what the approval waits for. */
import type { Stage07View } from '../../../../main/stages/checks/records'
import { CounterTile } from '../../../ui/kit'
import styles from './panel.module.css'

/**
 * Each key is also a field of `counts`, and `as const` keeps the keys literal so that
 * `counts[key]` type-checks. The order is that of the tiles.
 */
const TILES = [
  { key: 'passed', label: 'passed', tone: 'success' },
  { key: 'needsReview', label: 'needs review', tone: 'warning' },
  { key: 'failed', label: 'failed', tone: 'danger' },
  { key: 'running', label: 'running', tone: 'accent' },
  { key: 'queued', label: 'queued', tone: 'neutral' },
] as const

interface GateSummaryProps extends Pick<Stage07View, 'counts'> {
  note: string
}

/**
 * The failed tile appears only from one failure on. The others stay at zero, but lose their colour
 * and get the `none` style: 5 passed and 0 queued give a success tile and a neutral one.
 */
export const GateSummary = ({ counts, note }: GateSummaryProps) => (
  <div className={styles.summary}>
    <div className={styles.counts}>
      {TILES.filter(({ key }) => key !== 'failed' || counts.failed > 0).map(({ key, label, tone }) => (
        <CounterTile
          key={key}
          role="img"
          aria-label={`${counts[key]} ${label}`}
          label={label}
          value={counts[key]}
          tone={counts[key] > 0 ? tone : 'neutral'}
          className={counts[key] > 0 ? undefined : styles.none}
        />
      ))}
    </div>
    <p className={styles.gateNote}>{note}</p>
  </div>
)
