/** The list of everything that support has looked at in this session. */
import { Eye } from 'lucide-react'
import type { SupportActivity } from '../../../main/mcp-support/records'
import { clockTime, groupLabel, outcomeLabel } from '../../ui/data'
import { EmptyState, Pill } from '../../ui/kit'
import styles from './support.module.css'

/**
 * `denied` is set apart from `error`, so that a refused look doesn't read as a breakdown. `as
 * const` keeps the literal types, which lets the values pass as pill tones.
 */
const OUTCOME_TONE = { ok: 'neutral', error: 'danger', denied: 'warning' } as const

export function ActivityList({ activity }: { activity: SupportActivity[] }) {
  if (activity.length === 0) {
    return (
      <div className={styles.rows}>
        <EmptyState
          icon={Eye}
          title="Nothing looked at yet"
          description="Each thing Plovin support reads shows up here, newest first."
        />
      </div>
    )
  }
  // The keys count from the end: with three entries they are 3, 2, 1, and a fourth put in front
  // gets 4 while the others keep theirs. This holds as long as `activity` grows at the front and
  // loses nothing at the end; dropping old entries would shift the keys.
  return (
    <ul aria-label="Remote support activity" className={styles.rows}>
      {activity.map((entry, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: new ones come first, so only the distance from the end stays
        <li key={activity.length - index} className={styles.look}>
          <time dateTime={entry.at} className={styles.time}>
            {clockTime(entry.at, { withSeconds: true })}
          </time>
          <div className={styles.lookWords}>
            <div className={styles.tool}>
              <code>{entry.tool}</code> · {groupLabel(entry.group)}
            </div>
            {entry.summary && (
              <div title={entry.summary} className={styles.summary}>
                {entry.summary}
              </div>
            )}
          </div>
          <Pill size="sm" tone={OUTCOME_TONE[entry.outcome]}>
            {outcomeLabel(entry.outcome, entry.error)}
          </Pill>
        </li>
      ))}
    </ul>
  )
}
