/** The newest test deployments, and which of them answers now. */
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { formatDateTime } from '../../../ui/format'
import { PaneSection } from '../../../ui/kit'
import styles from './rail.module.css'
import { hhmm, isToday } from './times'

type Entry = Stage08View['recent'][number]

const STATE: Record<Entry['state'], { label: string; tone?: string }> = {
  live: { label: 'Live', tone: 'success' },
  failed: { label: 'Failed', tone: 'danger' },
  replaced: { label: 'Replaced' },
  rolled_back: { label: 'Rolled back', tone: 'warning' },
  running: { label: 'Deploying', tone: 'accent' },
  waiting: { label: 'Waiting' },
}

const INTERRUPTED = { label: 'Interrupted', tone: 'warning' }

/** “Phase 2 · Rollback · today 14:05” */
export const entryText = ({ phase, rollbackOf, at }: Entry): string =>
  [
    phase && `Phase ${phase.number}`,
    rollbackOf && 'Rollback',
    isToday(at) ? `today ${hhmm(at)}` : formatDateTime(at, false),
  ]
    .filter(Boolean)
    .join(' · ')

export interface HistoryCardProps {
  recent: readonly Entry[]
  /** Nobody works on the newest one. */
  interrupted: boolean
}

export const HistoryCard = ({ recent, interrupted }: HistoryCardProps) => (
  <PaneSection title="Recent deployments">
    {recent.length ? (
      <ul className={styles.recent}>
        {recent.map(entry => {
          const { label, tone } = interrupted && entry.state === 'running' ? INTERRUPTED : STATE[entry.state]
          const text = entryText(entry)
          return (
            <li key={entry.id} title={entry.id}>
              <code>{entry.version}</code>
              <span className={styles.when}>{text}</span>
              <span data-tone={tone} className={styles.state}>
                {label}
              </span>
            </li>
          )
        })}
      </ul>
    ) : (
      <p className={styles.none}>No test deployments yet.</p>
    )}
  </PaneSection>
)
