/** How many runs there were in each hour or day, and how many of them failed. */
import type { AgentMetrics, MetricsPeriod } from '../../../../main/pipeline/records'
import { counted, formatCount } from '../../../ui/format'
import { ChartHead, cx } from '../../../ui/kit'
import { PERIOD_DAYS } from '../figures'
import { bucketWords, isDense, isLabelled } from './bucket-words'
import styles from './runs-chart.module.css'

/**
 * The buckets must be in order of time, as they are drawn in the order given. Their starts must
 * differ, since they are the keys of the columns.
 */
interface RunsChartProps {
  runs: AgentMetrics['runs']
  period: MetricsPeriod
  timeZone: string
}

/** Numbers from this one on are too wide for narrow bars. All numbers are then turned upright. */
const WIDE_COUNT = 100

/**
 * Finds the highest bar first, because every column is drawn in proportion to it. Only the words
 * depend on the period and zone; whether bars are narrow follows from the number of buckets, so 24
 * are dense and 14 are not.
 */
export function RunsChart({ runs: { total, buckets }, period, timeZone }: RunsChartProps) {
  const title = period === '24h' ? 'Agent runs per hour' : 'Agent runs per day'
  const words = bucketWords(period, timeZone)
  // The 0 keeps an empty list from giving -Infinity. When the result is 0, the text is shown in
  // place of the columns, so no column ever divides by 0.
  const highestCount = Math.max(0, ...buckets.map(({ succeeded, failed }) => succeeded + failed))
  const hasNarrowBars = isDense(buckets.length)
  return (
    <section aria-label={title} className={styles.chart}>
      <ChartHead
        title={title}
        note={`${counted(total, 'run')} in the last ${PERIOD_DAYS[period]}`}
        legend={[
          { label: 'Succeeded', tone: 'accent' },
          { label: 'Failed', tone: 'danger' },
        ]}
      />
      {highestCount === 0 ? (
        <p className={styles.none}>No agent runs in the last {PERIOD_DAYS[period]}.</p>
      ) : (
        <ol
          className={cx(
            styles.columns,
            hasNarrowBars && styles.dense,
            hasNarrowBars && highestCount >= WIDE_COUNT && styles.upright,
          )}
        >
          {buckets.map((bucket, index) => (
            <Column
              key={bucket.start}
              bucket={bucket}
              title={words.title(bucket.start)}
              label={isLabelled(index, buckets.length) && words.label(bucket.start)}
              highestCount={highestCount}
            />
          ))}
        </ol>
      )}
    </section>
  )
}

interface ColumnProps {
  bucket: AgentMetrics['runs']['buckets'][number]
  title: string
  /**
   * False leaves the text out, but the column still renders the element that holds it.
   */
  label: string | false
  /** The number of runs that the highest bar stands for. */
  highestCount: number
}

/**
 * The full sentence is both tooltip and accessible name, so the visible label is hidden from
 * screen readers and bars without a label lose nothing. An hour or day without runs keeps its
 * column but has no number or bar, so the time axis has no gaps.
 */
function Column({ bucket: { succeeded, failed }, title, label, highestCount }: ColumnProps) {
  const runs = succeeded + failed
  const summary = `${title} · ${counted(runs, 'run')} (${succeeded} succeeded, ${failed} failed)`
  // Room for the number above the bar is taken off before scaling, so that even the highest bar
  // leaves space for it. With 24 runs as the highest count, 6 runs fill a quarter of what remains.
  // Within the bar, flex-grow divides the height by the counts of failed and succeeded runs.
  const height = `calc((100% - var(--count)) * ${runs / highestCount})`
  return (
    <li title={summary} className={styles.column}>
      <div role="img" aria-label={summary} className={styles.plot}>
        {runs > 0 && (
          <>
            <span className={styles.count}>{formatCount(runs)}</span>
            <div className={styles.bar} style={{ height }}>
              {failed > 0 && <div className={styles.failed} style={{ flexGrow: failed }} />}
              {succeeded > 0 && <div className={styles.succeeded} style={{ flexGrow: succeeded }} />}
            </div>
          </>
        )}
      </div>
      <span aria-hidden className={styles.label}>
        {label}
      </span>
    </li>
  )
}
