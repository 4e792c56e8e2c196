/** How often each stage was done at the first attempt. */
import type { AgentMetrics } from '../../../../main/pipeline/records'
import { counted, pad2 } from '../../../ui/format'
import { ChartHead, cx, ProgressBar } from '../../../ui/kit'
import { BAR_TONE, formatPct, rateTone } from '../figures'
import styles from './stage-success.module.css'

/**
 * Both the heading and the accessible name of the section.
 */
const TITLE = 'Success rate by stage'
/** A good rate isn't green here, as elsewhere, but in the accent color: only the others call for attention. */
const TONE = { ...BAR_TONE, good: 'accent' } as const

/**
 * An unknown rate is drawn as an empty bar, but its text and label say a dash, so it can be told
 * from a real 0%. Of the known rates, 0.88 keeps the accent color, 0.79 is a warning and 0.71 is
 * shown as danger.
 */
export const StageSuccess = ({ stages }: Pick<AgentMetrics, 'stages'>) => (
  <section aria-label={TITLE} className={styles.card}>
    <ChartHead title={TITLE} note="First-attempt completions, no human fix" />
    {stages.length === 0 ? (
      <p className={styles.none}>No stages yet.</p>
    ) : (
      <ul className={styles.stages}>
        {stages.map(({ stageNumber, name, firstAttemptRate, runs }) => {
          // The number of runs tells how much a rate rests on. It stands in both tooltips, because
          // the one on the name covers the one on the row. Stages without a run stay in the list,
          // styled as idle.
          const runCount = runs === 0 ? 'No run in the period' : `${counted(runs, 'run')} in the period`
          return (
            <li key={stageNumber} title={runCount} className={cx(styles.stage, runs === 0 && styles.idle)}>
              <span className={styles.number}>{pad2(stageNumber)}</span>
              <span title={`${name} · ${runCount}`} className={styles.name}>
                {name}
              </span>
              <ProgressBar
                value={firstAttemptRate ?? 0}
                tone={TONE[rateTone(firstAttemptRate)]}
                label={`${name}: ${formatPct(firstAttemptRate)}`}
              />
              <span className={styles.rate}>{formatPct(firstAttemptRate)}</span>
            </li>
          )
        })}
      </ul>
    )}
  </section>
)
