/** What agents and people took for each stage, against the man-hours that a human team was estimated to need. */
import { TrendingDown, TrendingUp } from 'lucide-react'
import type { AgentMetrics } from '../../../../main/pipeline/records'
import { formatUsd, pad2 } from '../../../ui/format'
import { Card, ChartHead, Icon } from '../../../ui/kit'
import { formatHours, formatPct, savedTone, TEXT_TONE } from '../figures'
import styles from './delivery-card.module.css'
import { deliverySummary } from './delivery-summary'
import { DeliveryTable } from './delivery-table'

const TITLE = 'Agentic delivery vs. man-hour estimate'

type Summary = ReturnType<typeof deliverySummary>

export function DeliveryCard({ delivery }: Pick<AgentMetrics, 'delivery'>) {
  const { stages, source, hourlyRateUsd, iteration } = delivery
  const summary = deliverySummary(delivery)
  const estimated = source !== null
  const ran = stages.length > 0
  const hours = (amount: number, known: boolean) => formatHours(known ? amount : null)
  const dollars = (amount: number, known: boolean) => formatUsd(known ? amount : null, true)
  return (
    <Card aria-label={TITLE} className={styles.card}>
      <ChartHead
        title={TITLE}
        note="What each stage was estimated to take a human team, against what it actually took with agents"
        legend={[
          { label: 'Estimate', tone: 'ghost' },
          { label: 'Agent runtime', tone: 'accent' },
          { label: 'Human review', tone: 'inverse' },
        ]}
      />
      <div className={styles.body}>
        <div className={styles.sums}>
          <TimeSaved {...summary} estimated={estimated} />
          <Sum
            rows={[
              ['Estimated man-hours', hours(summary.estimateHours, estimated)],
              ['Agent runtime', hours(summary.agentHours, ran)],
              ['Human review & fixes', hours(summary.humanHours, ran)],
              ['Actual total', hours(summary.actualHours, ran)],
            ]}
          />
          <Sum
            rows={[
              ['Estimated cost', dollars(summary.estimatedCost, estimated)],
              ['Agent spend', dollars(summary.agentCost, ran)],
              ['People cost', dollars(summary.peopleCost, ran)],
              ['Actual total', dollars(summary.actualCost, ran)],
            ]}
          />
        </div>
        {ran ? (
          <DeliveryTable stages={stages} summary={summary} estimated={estimated} />
        ) : (
          <p className={styles.none}>
            No stage has run yet. Each one shows up here with the time agents and people spent on it.
          </p>
        )}
      </div>
      <p className={styles.footnote}>
        {source
          ? `Estimates from the Stage ${pad2(source.stageNumber)} phase breakdown.`
          : 'No estimate yet: the phase breakdown stage estimates every stage when it plans the build.'}
        {iteration && ` Iteration ${iteration} alone.`}
        {` People cost at a ${formatUsd(hourlyRateUsd, true)}/h blended rate.`}
        {summary.partial && ' Time saved counts approved stages only.'}
      </p>
    </Card>
  )
}

function TimeSaved({ savedHours, savedShare, speedup, estimated }: Summary & { estimated: boolean }) {
  const under = savedShare !== null && savedShare >= 0
  return (
    <div>
      <div className={styles.label}>Time saved</div>
      <div className={styles.saved}>{formatHours(savedHours)}</div>
      <div className={styles.label}>
        {savedShare === null ? (
          estimated ? (
            'Once a stage with an estimate is approved'
          ) : (
            'No estimate yet'
          )
        ) : (
          <>
            <span data-tone={TEXT_TONE[savedTone(savedShare)]} className={styles.share}>
              <Icon icon={under ? TrendingDown : TrendingUp} size={12} />
              {`${formatPct(Math.abs(savedShare), 1)} ${under ? 'under' : 'over'} estimate`}
            </span>
            {speedup !== null && speedup >= 1 && ` · ${speedup.toFixed(1)}× faster`}
          </>
        )}
      </div>
    </div>
  )
}

/** The last row is what the others come to. */
const Sum = ({ rows }: { rows: [label: string, value: string][] }) => (
  <dl className={styles.sum}>
    {rows.map(([label, value]) => (
      <div key={label} className={styles.row}>
        <dt>{label}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
)
