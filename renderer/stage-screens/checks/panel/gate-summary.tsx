/** How many checks stand how, and what the approval waits for, in the place of the gate’s card. */
import type { Stage07View } from '../../../../main/stages/checks/records'
import { CounterTile } from '../../../ui/kit'
import styles from './panel.module.css'

const TILES = [
  { of: 'passed', label: 'passed', tone: 'success' },
  { of: 'needsReview', label: 'needs review', tone: 'warning' },
  { of: 'failed', label: 'failed', tone: 'danger' },
  { of: 'running', label: 'running', tone: 'accent' },
  { of: 'queued', label: 'queued', tone: 'neutral' },
] as const

interface GateSummaryProps extends Pick<Stage07View, 'counts'> {
  note: string
}

export const GateSummary = ({ counts, note }: GateSummaryProps) => (
  <div className={styles.summary}>
    <div className={styles.counts}>
      {TILES.filter(({ of }) => of !== 'failed' || counts.failed > 0).map(({ of, label, tone }) => (
        <CounterTile
          key={of}
          role="img"
          aria-label={`${counts[of]} ${label}`}
          label={label}
          value={counts[of]}
          tone={counts[of] > 0 ? tone : 'neutral'}
          className={counts[of] > 0 ? undefined : styles.none}
        />
      ))}
    </div>
    <p className={styles.gateNote}>{note}</p>
  </div>
)
