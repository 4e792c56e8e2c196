/** The timeline of the plan: for each phase a bar over the weeks in which it is built. */
import type { CSSProperties } from 'react'
import type { CuratedPlan } from '../../../../main/stages/build/plan/records'
import { labeledWeeks, phaseColor, phaseTitle, weekRange } from '../plan'
import styles from './timeline.module.css'

/**
 * Week numbers serve directly as grid columns, which also count from 1: a phase with `startWeek` 3
 * and `weeks` 2 gets "3 / span 2" and covers weeks 3 and 4. The labels above and the bars below
 * share the `weeks` class, so both must keep the same columns. The week labels are hidden from
 * screen readers; the range of a phase is written out as text in its row instead.
 */
export const Timeline = ({ plan: { weeks, phases } }: { plan: Pick<CuratedPlan, 'weeks' | 'phases'> }) => (
  <section aria-label="Timeline" className={styles.timeline} style={{ '--weeks': weeks } as CSSProperties}>
    <div className={styles.row}>
      <h2 className={styles.title}>Timeline</h2>
      <div aria-hidden className={styles.weeks}>
        {labeledWeeks(weeks).map(week => (
          <span key={week} className={styles.week} style={{ gridColumnStart: week }}>
            W{week}
          </span>
        ))}
      </div>
    </div>
    <ol>
      {phases.map(phase => (
        <li key={phase.number} title={`${phaseTitle(phase)} — ${weekRange(phase)}`} className={styles.row}>
          <span className={styles.name}>{phaseTitle(phase)}</span>
          <span className={styles.unseen}>{weekRange(phase)}</span>
          <div className={styles.weeks}>
            <span className={styles.track} />
            <span
              className={styles.bar}
              style={{
                gridColumn: `${phase.startWeek} / span ${phase.weeks}`,
                background: phaseColor(phase),
              }}
            />
          </div>
        </li>
      ))}
    </ol>
  </section>
)
