/** How many runs there were in each hour or day, and how many of them failed. */
import type { AgentMetrics, MetricsPeriod } from '../../../../main/pipeline/records'
import { counted, formatCount } from '../../../ui/format'
import { ChartHead, cx } from '../../../ui/kit'
import { PERIOD_DAYS } from '../figures'
import { bucketWords, isDense, isLabelled } from './bucket-words'
import styles from './runs-chart.module.css'

interface RunsChartProps {
  runs: AgentMetrics['runs']
  period: MetricsPeriod
  timeZone: string
}

/** From here on the numbers over narrow bars would run into each other. */
const WIDE = 100

export function RunsChart({ runs: { total, buckets }, period, timeZone }: RunsChartProps) {
  const title = period === '24h' ? 'Agent runs per hour' : 'Agent runs per day'
  const words = bucketWords(period, timeZone)
  const max = Math.max(0, ...buckets.map(({ succeeded, failed }) => succeeded + failed))
  const dense = isDense(buckets.length)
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
      {max === 0 ? (
        <p className={styles.none}>No agent runs in the last {PERIOD_DAYS[period]}.</p>
      ) : (
        <ol className={cx(styles.columns, dense && styles.dense, dense && max >= WIDE && styles.upright)}>
          {buckets.map(({ start, succeeded, failed }, index) => {
            const runs = succeeded + failed
            const told = `${words.title(start)} · ${counted(runs, 'run')} (${succeeded} succeeded, ${failed} failed)`
            return (
              <li key={start} title={told} className={styles.column}>
                <div role="img" aria-label={told} className={styles.plot}>
                  {runs > 0 && (
                    <>
                      <span className={styles.count}>{formatCount(runs)}</span>
                      <div
                        className={styles.bar}
                        style={{ height: `calc((100% - var(--count)) * ${runs / max})` }}
                      >
                        {failed > 0 && <div className={styles.failed} style={{ flexGrow: failed }} />}
                        {succeeded > 0 && (
                          <div className={styles.succeeded} style={{ flexGrow: succeeded }} />
                        )}
                      </div>
                    </>
                  )}
                </div>
                <span aria-hidden className={styles.label}>
                  {isLabelled(index, buckets.length) && words.label(start)}
                </span>
              </li>
            )
          })}
        </ol>
      )}
    </section>
  )
}
